import { useQueryClient } from '@tanstack/react-query';
import { orderBookKey } from '../../execution';
import { useXtsOrderBook, verifyOrder } from '../../execution/page';
import type { BrokerAccount } from '../../model';
import { usePositionsStory } from '../positions/hooks';

/** Keeps the order book and the positions of the paper account, which has no broker that could report anything. */
export const usePaperTradeInteractive = (account: BrokerAccount): void => {
  const cache = useQueryClient();
  useXtsOrderBook(account);
  usePositionsStory(account, orderBookKey(account.id), { refresh: () => verifyOrder(cache) });
};
