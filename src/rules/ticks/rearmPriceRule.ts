import type { QueryClient } from '@tanstack/react-query';
import { type InstrumentId, type PositionsStoryRow, type PriceRuleCode, primaryBrokerKey } from '../../model';
import { putLine } from '../descriptions';
import { storyOf } from '../engines/heldPositions';
import { isLineOf, priceActionLine, priceCheckLine } from '../engines/price/priceRecords';
import { priceActionRuleKey, priceCheckRuleKey } from '../keys';
import type { RuleDescription } from '../records';

/** Lets a price rule that has fired do so again, and lists it among the active rules once more. */
export const rearmPriceRule = (cache: QueryClient, code: PriceRuleCode, instrumentId: InstrumentId): void => {
  const story = storyOf(cache, cache.getQueryData(primaryBrokerKey)?.id ?? 0);
  const row = story?.find((each) => each.instrumentId === instrumentId);
  const rearm = <Rule extends { isApplied?: boolean }>(
    key: readonly unknown[],
    lineOf: (row: PositionsStoryRow, rule: Rule) => RuleDescription,
  ) => {
    const rule = cache.getQueryData<Rule>(key);
    if (!rule?.isApplied) return;
    cache.setQueryData(key, { ...rule, isApplied: false });
    if (row) putLine(cache, isLineOf(key), lineOf(row, rule));
  };
  if (code === 'PC') rearm(priceCheckRuleKey(instrumentId), priceCheckLine);
  else rearm(priceActionRuleKey(instrumentId), priceActionLine);
};
