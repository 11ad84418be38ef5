import type { QueryClient } from '@tanstack/react-query';
import { brokerAccountsKey, type PositionsStoryRow, positionsStoryKey, primaryBrokerKey } from '../model';
import { forgetQuote, quotedInstruments } from './quotes';
import type { InstrumentId } from './records';

/** The positions of all accounts that are open. */
export const heldRows = (cache: QueryClient): PositionsStoryRow[] => {
  const accounts = [
    cache.getQueryData(primaryBrokerKey),
    ...(cache.getQueryData(brokerAccountsKey)?.data ?? []),
  ];
  return accounts
    .flatMap((account) => (account && cache.getQueryData(positionsStoryKey(account.id))?.data) ?? [])
    .filter(({ netQuantity }) => netQuantity !== 0);
};

/** What any account holds, by the ids of the primary's feed. */
export const heldInstruments = (cache: QueryClient): InstrumentId[] =>
  heldRows(cache).flatMap(({ marketFeedId }) => marketFeedId || []);

/** Forgets the prices that the feed does not send. What is held keeps its last one, for the MTM counts it. */
export const forgetUnsent = (
  cache: QueryClient,
  sent: readonly InstrumentId[],
  among = quotedInstruments(cache),
): void => {
  const kept = new Set([...sent, ...heldInstruments(cache)].map(String));
  for (const id of among) if (!kept.has(String(id))) forgetQuote(cache, id);
};
