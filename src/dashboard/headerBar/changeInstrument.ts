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
import type { RuleKind } from '../../rules';
import { isRuleActive, readAtmLevel } from '../../rules/page';

/** Whether a rule trades whatever is selected when it fires. Rules with `false` name what they trade. */
const tradesSelection: Record<RuleKind, boolean> = {
  ATM: true,
  Multileg: true,
  TimeBasedEntry: true,
  Churning: true,
  AutoDelta: true,
  Straddle: true,
  Strangle: true,
  PriceCheck: true,
  PriceAction: true,
  RangeCheck: true,
  PriceDiff: false,
  Pair: false,
  Calendar: false,
  Ratio: false,
  Rolling: false,
  MtmMultiplier: false,
};
const selectionRules = (Object.keys(tradesSelection) as RuleKind[]).filter((kind) => tradesSelection[kind]);

/** Why the selected underlying and contract must stay; nothing when they may change. */
export const reasonToStay = (cache: QueryClient): string | undefined => {
  if ((['SL', 'Target'] as const).some((kind) => isValidValue(readAtmLevel(cache, kind)?.value)))
    return "You're not able to change instruments while Atm SL/Target is active";
  return selectionRules.some((kind) => isRuleActive(cache, kind))
    ? "You're not able to change instruments while rule is active"
    : undefined;
};

/** The values with which trading of an underlying begins: first contract, units to order, hedge distance in points. */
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
    // An order may follow at once, and only with whole lots does the family get its share.
    quantity: LotSize ? allowedQuantity(cache, quantity, LotSize) : quantity,
    hedgeDistance: (InstrumentIntervals[underlying] ?? 50) * setting(settings, 'hedge_interval'),
  };
};
