import type { QueryClient } from '@tanstack/react-query';

/**
 * What an account's stream has dealt with. Brokers send events again, some of them the whole day's after a new
 * connection, so nothing is forgotten while the page lives, also when the account is switched off and on again.
 */
export interface StreamMemory {
  /** Orders whose fill has been answered: the family accounts have got them, or are not to get them. */
  filledOrders: Set<string>;
  /** Orders whose rejection or cancellation has been answered. */
  endedOrders: Set<string>;
  /** Trades that the positions hold and whose follow-up orders are out. */
  seenTrades: Set<string>;
}

const memories = new WeakMap<QueryClient, Map<number, StreamMemory>>();

/** A page has one cache, and with it one memory of each account. */
export const memoryOf = (cache: QueryClient, accountId: number): StreamMemory => {
  const ofPage = memories.get(cache) ?? new Map<number, StreamMemory>();
  memories.set(cache, ofPage);
  const memory = ofPage.get(accountId) ?? {
    filledOrders: new Set(),
    endedOrders: new Set(),
    seenTrades: new Set(),
  };
  ofPage.set(accountId, memory);
  return memory;
};
