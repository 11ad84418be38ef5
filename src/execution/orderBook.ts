import { type QueryClient, useQuery } from '@tanstack/react-query';
import {
  accountLabel,
  type BrokerAccount,
  BrokersAlias,
  PAPER_ACCOUNT_ID,
  pause,
  primaryBrokerKey,
} from '../model';
import { askBroker } from '../shell/gateway/page';
import { logError } from '../shell/logging/page';
import { orderBookKey } from './keys';
import { readPaperBook } from './placement/send/paperOrder';
import type { OrderBookReply } from './records';

/** The paper orders of a primary account are kept apart from those at its broker. */
const bookHolder = (account: BrokerAccount): BrokerAccount =>
  account.isPaperTrade ? { ...account, brokerName: BrokersAlias.PAPERTRADE, id: PAPER_ACCOUNT_ID } : account;

export const loadOrderBook = (broker: BrokerAccount): Promise<OrderBookReply> => {
  const read = () => askBroker('fetchXtsOrderBook', { reqPayload: { clientId: broker.client_code }, broker });
  return broker.brokerName === BrokersAlias.PAPERTRADE ? readPaperBook(read) : read();
};

export const useXtsOrderBook = (broker: BrokerAccount) => {
  const holder = bookHolder(broker);
  return useQuery({
    queryKey: orderBookKey(holder.id),
    queryFn: () => loadOrderBook(holder),
    enabled: Boolean(holder.token) || holder.brokerName === BrokersAlias.PAPERTRADE,
  });
};

/**
 * Puts the broker's own order book in place of the cached one, which stays when the broker does not answer. An answer
 * that is still on its way may lack the last order, and is dropped. Answers whether the book has been read.
 */
export const refreshOrderBook = async (cache: QueryClient, broker: BrokerAccount): Promise<boolean> => {
  const holder = bookHolder(broker);
  const query = cache.defaultQueryOptions({
    queryKey: orderBookKey(holder.id),
    queryFn: () => loadOrderBook(holder),
  });
  try {
    await cache.getQueryCache().build(cache, query).fetch(query, { cancelRefetch: true });
    return true;
  } catch (failure) {
    logError('Error loading the order book', { account: accountLabel(broker), failure });
    return false;
  }
};

/** Reloads the primary's order book; after paper orders, so that the paper positions follow. */
export const verifyOrder = async (cache: QueryClient): Promise<boolean> => {
  const primary = cache.getQueryData(primaryBrokerKey);
  return primary ? refreshOrderBook(cache, primary) : false;
};

const VERIFY_AGAIN_MS = 2000;

const verifying = new WeakSet<QueryClient>();

/**
 * Reads the paper book after an order without a clear answer, until the account service tells it. Meanwhile the page
 * shows the order as executed, and would take its position for closed. No stream ever corrects that.
 */
export const verifyPaperBook = async (cache: QueryClient): Promise<void> => {
  if (verifying.has(cache)) return;
  verifying.add(cache);
  while (cache.getQueryData(primaryBrokerKey)?.isPaperTrade && !(await verifyOrder(cache)))
    await pause(VERIFY_AGAIN_MS);
  verifying.delete(cache);
};
