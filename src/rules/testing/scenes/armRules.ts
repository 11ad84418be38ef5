import type { QueryClient } from '@tanstack/react-query';
import { atmValuesKey, feedIndexIds } from '../../../marketdata';
import { primaryBrokerKey } from '../../../model';
import { initialAutoDeltaRule } from '../../../rulescreens/autoDelta/deltaForm';
import { contractsNow } from '../../../rulescreens/pair/pairDrafts';
import { freshRow } from '../../../rulescreens/rolling/rollingRows';
import { addRollingRule, premiumKinds, saveAutoDeltaRule, selectedContractName } from '../../page';
import { AUTO_DELTA_METHODS, type PremiumRule, type RollingRuleRow, STRIKE_TYPES } from '../../records';
import { atmEntryRules, multilegRules, pairRules } from '../../ruleLists';
import { pairRuleOf, premiumLegOf, premiumRuleOf } from '../steppingRules';
import { LOT, symbolOf } from './brokers';

/** Arms a rolling rule: what the row names rolls by 50 points once the index is `width` points away from the strike. */
export const armRolling = (
  cache: QueryClient,
  row: Partial<RollingRuleRow>,
  { strike = 24_500, width }: { strike?: number; width: number },
): void => {
  const [upperBound, lowerBound] = [String(strike + width), String(strike - width)];
  const indexId = feedIndexIds(cache.getQueryData(primaryBrokerKey)!.brokerName).NIFTY!;
  const values = { ...freshRow('NIFTY'), upperBound, lowerBound, nextInterval: String(width), ...row };
  addRollingRule(values, { cache, underlying: 'NIFTY', indexId });
};

/** Sells `units` more of a call and of a put, once one side is worth `percent` percent more than the other. */
export const armAutoDelta = (cache: QueryClient, percent: number, units: number): void => {
  const deltas = { fromDelta: `${percent}`, fromDeltaPE: `-${percent}`, toDelta: '0', toDeltaPE: '0' };
  const size = { premiumOne: '10', premiumTwo: '40', maxQty: String(units), maxCount: '1' };
  saveAutoDeltaRule(cache, {
    ...initialAutoDeltaRule,
    ...deltas,
    ...size,
    method: AUTO_DELTA_METHODS.SPREAD,
  });
};

interface Entry {
  cache: QueryClient;
  units: number;
  /** What a call and a put at the money cost together: `premium` now, and `level` when the entry is due. */
  premium: number;
  level: number;
}
type ArmEntry = (entry: Entry) => void;

const TYPES = ['CE', 'PE'] as const;

const byPremium =
  (kind: keyof typeof premiumKinds, more: (level: number) => Partial<PremiumRule> = () => ({})): ArmEntry =>
  ({ cache, units, level }) => {
    const formData = TYPES.map((type) =>
      premiumLegOf({ tradingSymbol: symbolOf(`${type} 24500`), instrumentId: 0, qty: units }),
    );
    const levels = { entryPrice: level, stopLoss: null, average: null, target: null, ...more(level) };
    premiumKinds[kind].list.add(cache, premiumRuleOf({ formData, ...levels }));
  };

/** Each entry sells `units` of a call and of a put at the money. */
export const entries = {
  'ATM entry': ({ cache, units, premium, level }) =>
    atmEntryRules.add(cache, {
      ...{ id: '1', contract: selectedContractName(cache), entryType: 'ATM', isActive: true },
      ...{ strikeType: STRIKE_TYPES.OFFSET, ceStrike: 'ATM', peStrike: 'ATM', straddleStrike: 'ATM' },
      ...{ orderSide: 'SELL', quantity: units, hedgeFlag: false },
      ...{ atmEntryPrice: String(level), atmAmount: premium },
    }),
  'multi-leg entry': ({ cache, units, premium, level }) =>
    multilegRules.add(cache, {
      ...{ id: '1', contract: selectedContractName(cache), straddleStrike: 'ATM', strikeNumber: 2 },
      ...{ orderSide: 'SELL', quantity: units / 2, hedgeFlag: false },
      ...{ atmEntryPrice: level, atmAmount: premium },
    }),
  /** The rule compares its level with the NIFTY straddle, less a tenth of what the SENSEX straddle has gained since. */
  'pair rule': ({ cache, units, level }) => {
    const predictedAtm = String(cache.getQueryData(atmValuesKey)!.SENSEX!.atmValue);
    const prediction = { predictedSymbol: 'SENSEX', predictedAtm, multiplier: 0.1 } as const;
    const positions = TYPES.map((derivativeType) => ({
      ...{ id: derivativeType, symbol: 'NIFTY' as const, derivativeType },
      ...{ strike: 'ATM', orderSide: 'SELL' as const, quantity: units },
    }));
    const rule = { ...prediction, positions, entryPrice: level, contracts: contractsNow(cache) };
    pairRules.add(cache, pairRuleOf(rule));
  },
  // The rule sells as many lots as the premium has steps down to its target: four and a half.
  'churning rule': byPremium('churning', (level) => ({
    ...{ average: 1000, target: level - 4500, multiplier: 1, lotSize: LOT },
  })),
  'calendar rule': byPremium('calendar'),
  'ratio rule': byPremium('ratio'),
} satisfies Record<string, ArmEntry>;
export type EntryKind = keyof typeof entries;
