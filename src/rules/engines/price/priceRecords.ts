import type { QueryClient } from '@tanstack/react-query';
import type { InstrumentId, PositionsStoryRow } from '../../../model';
import { cacheFamily } from '../../../model/page';
import { replaceLines } from '../../descriptions';
import {
  priceActionRuleKey,
  priceCheckRuleKey,
  priceDiffRulesKey,
  rangeCheckKey,
  rangeCheckRuleKey,
} from '../../keys';
import type {
  PriceActionRule,
  PriceCheckRule,
  PriceDiffRule,
  RangeCheckRange,
  RuleDescription,
} from '../../records';
import { strikeAway } from '../heldPositions';

/** The records of the price rules, which the cache alone holds, and their lines. */

export const priceChecks = cacheFamily<InstrumentId, PriceCheckRule>(priceCheckRuleKey);
export const priceActions = cacheFamily<InstrumentId, PriceActionRule>(priceActionRuleKey);

export const isLineOf = (queryKey: readonly unknown[]) => (line: RuleDescription) =>
  String(line.queryKey) === String(queryKey);

/** Removes a rule together with its line. */
export const removeRule = (cache: QueryClient, queryKey: readonly unknown[]): void => {
  cache.removeQueries({ queryKey, exact: true });
  replaceLines(cache, isLineOf(queryKey));
};

const lineKeyOf = (row: PositionsStoryRow) => `${row.strikePrice}${row.derivativeType}-${row.instrument}`;

const moveTo = (row: PositionsStoryRow, steps: number) =>
  `move to ${strikeAway(row, steps)}${row.derivativeType}`;

export const priceCheckLine = (row: PositionsStoryRow, { target }: PriceCheckRule): RuleDescription => ({
  desc: `When LTP of ${lineKeyOf(row)} is greater than ${target}, ${moveTo(row, 1)}`,
  queryKey: priceCheckRuleKey(row.instrumentId),
  strike: lineKeyOf(row),
});

export const priceActionLine = (row: PositionsStoryRow, rule: PriceActionRule): RuleDescription => ({
  desc: `When LTP of ${lineKeyOf(row)} is greater than ${rule.upperBound} ${moveTo(row, 1)} and less than ${rule.lowerBound} ${moveTo(row, -1)}`,
  queryKey: priceActionRuleKey(row.instrumentId),
  strike: lineKeyOf(row),
});

export const rangeCheckLine = ({ from, to }: RangeCheckRange): RuleDescription => ({
  desc: `When your strike reches ${from}, it will move to ${to}`,
  queryKey: rangeCheckKey,
  strike: `${from} ${to}`,
});

export type Strikes = Pick<PriceDiffRule, 'ceStrike' | 'peStrike'>;

export const pairKeyOf = ({ ceStrike, peStrike }: Strikes): string => `${ceStrike}-${peStrike}`;

/** Whether both strikes are the same: as difference rules move, two of them may come to share one leg. */
export const isSamePair = (one: Strikes, other: Strikes): boolean => pairKeyOf(one) === pairKeyOf(other);

/** The query key counts as well, since a strangle rule of the same strikes has the same `strike`. */
export const isDiffLineOf = (strikes: Strikes) => (line: RuleDescription) =>
  isLineOf(priceDiffRulesKey)(line) && line.strike === pairKeyOf(strikes);

export const priceDiffLine = (rule: PriceDiffRule): RuleDescription => {
  const target = `${rule.target}${rule.type === 'Net' ? ' Points' : '%'}`;
  return {
    desc: `If Ltp difference between ${rule.ceStrike} CE and ${rule.peStrike} PE greater than ${target} the cheaper leg will be moved a strike closer`,
    queryKey: priceDiffRulesKey,
    strike: pairKeyOf(rule),
  };
};

export const readDiffRules = (cache: QueryClient): readonly PriceDiffRule[] =>
  cache.getQueryData(priceDiffRulesKey) ?? [];

export const changeDiffRules = (
  cache: QueryClient,
  change: (rules: readonly PriceDiffRule[]) => PriceDiffRule[],
): void => void cache.setQueryData(priceDiffRulesKey, change(readDiffRules(cache)));

/** Whether any kind of price rule watches a position. */
export const hasPriceRule = (cache: QueryClient, id: InstrumentId): boolean =>
  [priceCheckRuleKey, priceActionRuleKey, rangeCheckRuleKey].some((keyOf) => cache.getQueryData(keyOf(id))) ||
  readDiffRules(cache).some(({ ceInstrumentId, peInstrumentId }) =>
    [ceInstrumentId, peInstrumentId].includes(id),
  );

/** The difference between two prices, in points or in percent of the cheaper leg; nothing while a leg has no price. */
export const differenceOf = (
  type: string,
  call: number | undefined,
  put: number | undefined,
): number | undefined => {
  if (!call || !put) return undefined;
  const points = Math.abs(call - put);
  return type === 'Net' ? points : (points / Math.min(call, put)) * 100;
};
