import { type QueryClient, useMutation, useQueryClient } from '@tanstack/react-query';
import { cancelAllMutationKey } from '../../execution';
import { verifyOrder } from '../../execution/page';
import type { EndedBy } from '../../execution/underway';
import { type ApiError, catchErrors, reasonOf } from '../../gateway';
import {
  accountLabel,
  type BrokerAccount,
  BrokersAlias,
  brokerAccountsKey,
  PAPER_ACCOUNT_ID,
  primaryBrokerKey,
  takesPart,
} from '../../model';
import { cancellableIds, cancelOrders } from '../../orderupdates/page';
import { logInfo } from '../../shell/logging/page';
import { cachedOrderBook } from './cachedBooks';
import { isTradingOnPaper, tellAbout } from './family';

/** Never rejects. */
export const cancelAllOrdersForBroker = async (
  broker: BrokerAccount,
  order_ids: string[],
  by: EndedBy,
): Promise<'success' | Partial<ApiError>> => {
  try {
    await cancelOrders(broker, order_ids, by);
  } catch (failure) {
    return catchErrors(failure);
  }
  logInfo('User Action Cancel All Order', { order_ids, broker: broker.brokerName });
  return 'success';
};

const idsOf = (cache: QueryClient, account: BrokerAccount): string[] =>
  cancellableIds(cachedOrderBook(cache, account) ?? [], account.brokerName);

const sayNotCancelled = (account: BrokerAccount, failure: Partial<ApiError>): void =>
  tellAbout(account, 'error', `Cancel All failed for ${accountLabel(account)}: ${reasonOf(failure)}`);

const cancelAtBroker = async (cache: QueryClient, account: BrokerAccount): Promise<void> => {
  const result = await cancelAllOrdersForBroker(account, idsOf(cache, account), 'trader');
  // The session of an account that is switched off is often yesterday's.
  if (result !== 'success' && takesPart(account)) sayNotCancelled(account, result);
};

/** Cancels the paper orders alone. Real stop orders may still wait at the brokers, and stay there. */
const cancelOnPaper = async (cache: QueryClient): Promise<void> => {
  const { token, brokerServer = '' } = cache.getQueryData(primaryBrokerKey) ?? {};
  const paper = { id: PAPER_ACCOUNT_ID, brokerName: BrokersAlias.PAPERTRADE, brokerServer, token };
  // An order has no id until the account service has answered, and two rows while it is being changed.
  const result = await cancelAllOrdersForBroker(
    paper,
    [...new Set(idsOf(cache, paper))].filter(Boolean),
    'trader',
  );
  if (result !== 'success') sayNotCancelled(paper, result);
  await verifyOrder(cache);
};

const cancelAllOrders = async (cache: QueryClient): Promise<'success' | 'no-broker'> => {
  const accounts = cache.getQueryData(brokerAccountsKey)?.data;
  if (!accounts) return 'no-broker';
  if (isTradingOnPaper(cache)) await cancelOnPaper(cache);
  else {
    const connected = accounts.filter(({ token }) => token?.interactive_token);
    await Promise.all(connected.map((account) => cancelAtBroker(cache, account)));
  }
  return 'success';
};

/** Cancels the open orders of every account. `key` tells the callers apart. */
export const useCancelAllOrder = (key: unknown) => {
  const cache = useQueryClient();
  return useMutation({
    mutationKey: cancelAllMutationKey(key),
    mutationFn: () => cancelAllOrders(cache),
    retry: false,
  });
};
