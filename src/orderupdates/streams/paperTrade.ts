import { orderBookKey } from '../../execution';
import { useXtsOrderBook } from '../../execution/page';
import type { BrokerAccount } from '../../model';
import { usePositionsStory } from '../positions/hooks';

/** The paper account has no broker that could report anything: its order book and its positions are kept. */
export const usePaperTradeInteractive = (account: BrokerAccount): void => {
  useXtsOrderBook(account);
  usePositionsStory(account, orderBookKey(account.id));
};
