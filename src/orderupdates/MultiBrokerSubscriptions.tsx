import { useQueryClient } from '@tanstack/react-query';
import {
  type BrokerAccount,
  BrokersAlias,
  brokerAccountsKey,
  isOn,
  setting,
  userSettingsKey,
} from '../model';
import { useInstrumentStoreContext } from '../model/page';
import { usePaperTradeInteractive } from './streams/paperTrade';
import { useXtsInteractiveSubscription } from './streams/xts';

/** Streams the orders of an account for as long as it is mounted. */
type OrderStream = (account: BrokerAccount) => void;

const orderStreamHookMap: Partial<Record<string, OrderStream>> = {
  [BrokersAlias.XTS]: useXtsInteractiveSubscription,
  [BrokersAlias.PAPERTRADE]: usePaperTradeInteractive,
};

/** A real account that stands in for paper trading is streamed as a paper account. */
const streamKind = ({ tempName, brokerName }: BrokerAccount): string => tempName || brokerName;

/** Streams the orders of every account that takes part in trading; on paper, of the paper account. Shows nothing. */
export const MultiBrokerSubscriptions = () => {
  const cache = useQueryClient();
  // Drawn again with every change of the store, it follows the accounts and settings without watching them.
  const { primaryBroker } = useInstrumentStoreContext();
  const accounts = cache.getQueryData(brokerAccountsKey)?.data ?? [];
  const isPaper = accounts.length === 0 || setting(cache.getQueryData(userSettingsKey), 'isPaperMode');
  const streaming = isPaper ? [primaryBroker] : accounts.filter((account) => isOn(account.copyTradeStatus));
  return streaming.map((account) => (
    <BrokerSubscriptionComponent key={`${streamKind(account)} ${account.id}`} broker={account} />
  ));
};

const BrokerSubscriptionComponent = ({ broker }: { broker: BrokerAccount }) => {
  useBrokerSubscriptions(broker);
  return null;
};

/** The kind of an account never changes while it is mounted, so the same hook runs each time. */
const useBrokerSubscriptions = (account: BrokerAccount): void => {
  const useStream = orderStreamHookMap[streamKind(account)];
  useStream?.(account);
};
