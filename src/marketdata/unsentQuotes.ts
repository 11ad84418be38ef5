import type { QueryClient } from '@tanstack/react-query';
import { brokerAccountsKey, type PositionsStoryRow, positionsStoryKey, primaryBrokerKey } from '../model';
import { forgetQuote, quotedInstruments } from './quotes';
import type { InstrumentId } from './records';

/** The open positions of all accounts. */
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

/** Forgets the prices that the feed does not send. Options that are held keep theirs, because the MTM counts them. */
export const forgetUnsent = (
  cache: QueryClient,
  sent: readonly InstrumentId[],
  among = quotedInstruments(cache),
): void => {
  const kept = new Set([...sent, ...heldInstruments(cache)].map(String));
  for (const id of among) if (!kept.has(String(id))) forgetQuote(cache, id);
};
