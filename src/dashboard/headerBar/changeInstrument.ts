import type { QueryClient } from '@tanstack/react-query';
import {
  allowedQuantity,
  byExpiry,
  type ContractExpirations,
  getInstrumentDetails,
  InstrumentIntervals,
  isValidValue,
  setting,
  userSettingsKey,
} from '../../model';
import type {
  AtmEntryRule,
  AtmSlTargetRecord,
  AutoDeltaRule,
  ChurningRule,
  MultilegRule,
  RuleDescription,
  TimeBasedEntryRule,
} from '../../rules';

type Listed<Rule> = readonly Rule[] | { data: readonly Rule[] } | null | undefined;

/** The rules that trade whatever is selected when they fire. */
export interface SelectionRules {
  atmLimits: readonly (AtmSlTargetRecord | null | undefined)[];
  descriptions: readonly RuleDescription[] | undefined;
  atmEntries: Listed<AtmEntryRule>;
  multilegs: Listed<MultilegRule>;
  churnings: Listed<ChurningRule>;
  timeBasedEntries: Listed<TimeBasedEntryRule>;
  autoDelta: AutoDeltaRule | null | undefined;
}

const listOf = <Rule>(entry: Listed<Rule>): readonly Rule[] =>
  (entry && 'data' in entry ? entry.data : entry) ?? [];

/** Why the selected underlying and contract must stay; nothing when they may change. */
export const reasonToStay = (rules: SelectionRules): string | undefined => {
  if (rules.atmLimits.some((limit) => isValidValue(limit?.value))) {
    return "You're not able to change instruments while Atm SL/Target is active";
  }
  const isActive =
    // A price difference names its own options.
    (rules.descriptions ?? []).some(({ queryKey }) => !queryKey.includes('PriceDiff')) ||
    [rules.atmEntries, rules.multilegs, rules.churnings].some((entry) => listOf<unknown>(entry).length > 0) ||
    listOf(rules.timeBasedEntries).some(({ isApplied }) => !isApplied) ||
    Object.keys(rules.autoDelta ?? {}).length > 0;
  return isActive ? "You're not able to change instruments while rule is active" : undefined;
};

/** With what trading of an underlying begins: its first contract, a quantity in units, a hedge distance in points. */
export const defaultsFor = (cache: QueryClient, underlying: string, contracts: ContractExpirations) => {
  const settings = cache.getQueryData(userSettingsKey);
  const fixed = {
    NIFTY: setting(settings, 'nifty_default_qty'),
    SENSEX: setting(settings, 'sensex_default_qty'),
  }[underlying];
  const expiry = byExpiry(contracts[underlying])[0]?.expiry ?? '';
  const { LotSize } = getInstrumentDetails(contracts, underlying, expiry);
  const quantity = fixed ?? LotSize * setting(settings, 'lot_multiplier');
  return {
    expiry,
    // An order may follow at once: only whole lots give the family its share.
    quantity: LotSize ? allowedQuantity(cache, quantity, LotSize) : quantity,
    hedgeDistance: (InstrumentIntervals[underlying] ?? 50) * setting(settings, 'hedge_interval'),
  };
};
