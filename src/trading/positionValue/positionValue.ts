import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useCallback, useEffect, useMemo } from 'react';
import type { BrokerAccount } from '../../gateway';
import { readQuote } from '../../marketdata';
import { type InstrumentId, navInsDataKey, type OptionType, primaryBrokerKey } from '../../model';
import { useCacheEntry, useInstrumentStoreContext, usePositionStories } from '../../model/page';
import { type PositionsStoryRow, positionsStoryKey } from '../../orderupdates';
import { instrumentsPositionValueKey, positionValueKey, underlyingPositionValueKey } from '../keys';
import type { InstrumentsValueSummary, PositionValueSummary } from '../records';
import { summarizeInstruments, summarizePositions, sumNetValues } from './summarize';

const storyOf = (cache: QueryClient, accountId: number): PositionsStoryRow[] =>
  cache.getQueryData(positionsStoryKey(accountId))?.data ?? [];

const lastPrice = (cache: QueryClient, id: InstrumentId | undefined) =>
  id ? readQuote(cache, id) : undefined;

export const computePositionValue = (
  cache: QueryClient,
  account: Pick<BrokerAccount, 'id'>,
): PositionValueSummary =>
  summarizePositions(storyOf(cache, account.id), (row) => lastPrice(cache, row.instrumentId));

export const computePositionValueForInstrument = (
  cache: QueryClient,
  underlying: string,
  account: Pick<BrokerAccount, 'id'>,
): PositionValueSummary => {
  const rows = storyOf(cache, account.id).filter(({ instrument }) => instrument === underlying);
  return summarizePositions(rows, (row) => lastPrice(cache, row.instrumentId));
};

/** Over chosen instruments of any account. They go by the ids of the primary's feed, a number and its text alike. */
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

const usePrimaryValue = (underlying?: string) => {
  const cache = useQueryClient();
  const { primaryBroker } = useInstrumentStoreContext();
  const { data: story } = usePositionStories(primaryBroker.id);
  const { data } = useCacheEntry(underlying ? underlyingPositionValueKey(underlying) : positionValueKey);
  const refetch = useCallback(() => refreshPositionValues(cache), [cache]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: these decide what is summed
  useEffect(refetch, [refetch, story, underlying]);
  return { data, refetch };
};

/** The value of the primary account's positions. The rules renew it when a price moves. */
export const usePositionValue = () => usePrimaryValue();

/** The same over the positions of the selected underlying. */
export const usePositionValueForInstrument = () =>
  usePrimaryValue(useInstrumentStoreContext().instrumentName);

/** The value of chosen instruments of one account; nothing while none is chosen. */
export const usePositionValueFromInstrument = ({
  instrumentIds,
  brokerId,
}: {
  instrumentIds: readonly InstrumentId[];
  brokerId: number;
}) => {
  const cache = useQueryClient();
  const { data: whole } = usePositionValue();
  const ids = instrumentIds.join(',');
  const { data } = useCacheEntry(instrumentsPositionValueKey(brokerId, ids));
  const refetch = useCallback(() => {
    if (!ids) return;
    const value = computePositionValueFromInstrument(cache, ids.split(','), brokerId);
    cache.setQueryData(instrumentsPositionValueKey(brokerId, ids), value);
  }, [cache, ids, brokerId]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: prices and positions have moved when the whole has
  useEffect(refetch, [refetch, whole]);
  return { data, refetch };
};

interface PricedRow {
  netQuantity: number;
  derivativeType: OptionType;
  ltp?: number;
}

const noRows: PricedRow[] = [];

/** Net values of rows that carry their own last prices. */
export const useNetValueTotals = (rows: readonly PricedRow[] | null | undefined, enabled = true) =>
  useMemo(
    () => sumNetValues(enabled && Array.isArray(rows) ? (rows as PricedRow[]) : noRows, (row) => row.ltp),
    [rows, enabled],
  );
