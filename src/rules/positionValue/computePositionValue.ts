import type { QueryClient } from '@tanstack/react-query';
import { readQuote } from '../../marketdata';
import {
  type BrokerAccount,
  type InstrumentId,
  navInsDataKey,
  type PositionsStoryRow,
  positionsStoryKey,
  primaryBrokerKey,
} from '../../model';
import { positionValueKey, underlyingPositionValueKey } from '../keys';
import type { InstrumentsValueSummary, PositionValueSummary } from '../records';
import { summarizeInstruments, summarizePositions } from './summarize';

const storyOf = (cache: QueryClient, accountId: number): PositionsStoryRow[] =>
  cache.getQueryData(positionsStoryKey(accountId))?.data ?? [];

const lastPrice = (cache: QueryClient, id: InstrumentId | undefined) =>
  id ? readQuote(cache, id) : undefined;

const computePositionValue = (cache: QueryClient, account: Pick<BrokerAccount, 'id'>): PositionValueSummary =>
  summarizePositions(storyOf(cache, account.id), (row) => lastPrice(cache, row.instrumentId));

const computePositionValueForInstrument = (
  cache: QueryClient,
  underlying: string,
  account: Pick<BrokerAccount, 'id'>,
): PositionValueSummary => {
  const rows = storyOf(cache, account.id).filter(({ instrument }) => instrument === underlying);
  return summarizePositions(rows, (row) => lastPrice(cache, row.instrumentId));
};

/** Sums over chosen instruments of any account, named by the ids of the primary's feed, as numbers or as text. */
export const computePositionValueFromInstrument = (
  cache: QueryClient,
  instrumentIds: readonly InstrumentId[],
  accountId: number,
): InstrumentsValueSummary => {
  const chosen = new Set(instrumentIds.map(String));
  const rows = storyOf(cache, accountId).filter(
    ({ marketFeedId }) => marketFeedId && chosen.has(String(marketFeedId)),
  );
  return summarizeInstruments(rows, (row) => lastPrice(cache, row.marketFeedId));
};

/** Renews the sums over the primary account's positions: all of them, and those of the selected underlying. */
export const refreshPositionValues = (cache: QueryClient): void => {
  const primary = cache.getQueryData(primaryBrokerKey);
  if (!primary) return;
  cache.setQueryData(positionValueKey, computePositionValue(cache, primary));
  const underlying = cache.getQueryData(navInsDataKey)?.instrumentName;
  if (!underlying) return;
  const value = computePositionValueForInstrument(cache, underlying, primary);
  cache.setQueryData(underlyingPositionValueKey(underlying), value);
};
