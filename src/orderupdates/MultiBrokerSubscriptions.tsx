import { useQueryClient } from '@tanstack/react-query';
import { type ReactNode, useLayoutEffect } from 'react';
import {
  type BrokerAccount,
  BrokersAlias,
  brokerAccountsKey,
  setting,
  takesPart,
  userSettingsKey,
} from '../model';
import { useInstrumentStoreContext } from '../model/page';
import { useSessionWatch } from './sessionWatch';
import { useAngleOneInteractive } from './streams/angelOne';
import { useGreekInteractive } from './streams/greek';
import { useKambalaSocket, useKambalaSubscription } from './streams/kambala';
import { useKotakInteractive } from './streams/kotak';
import { useMultiTradeInteractive } from './streams/multiTrade';
import { usePaperTradeInteractive } from './streams/paperTrade';
import { useUpstoxinteractive } from './streams/upstox';
import { useXtsInteractiveSubscription } from './streams/xts';
import { closeEarlierXtsSockets } from './streams/xtsConnections';
import { useZerodhaSubscription, useZerodhaTicker } from './streams/zerodha';

/** A hook that streams an account's orders while mounted. What it returns must be mounted as well. */
type OrderStream = ((account: BrokerAccount) => void) | ((account: BrokerAccount) => ReactNode);

const orderStreamHookMap: Record<BrokersAlias, OrderStream> = {
  [BrokersAlias.XTS]: useXtsInteractiveSubscription,
  [BrokersAlias.MULTITRADE]: useMultiTradeInteractive,
  [BrokersAlias.UPSTOX]: useUpstoxinteractive,
  [BrokersAlias.PAPERTRADE]: usePaperTradeInteractive,
  [BrokersAlias.KOTAK]: useKotakInteractive,
  [BrokersAlias.ANGLEONE]: useAngleOneInteractive,
  [BrokersAlias.Zerodha]: useZerodhaSubscription,
  [BrokersAlias.GREEK]: useGreekInteractive,
  [BrokersAlias.KAMBALA]: useKambalaSubscription,
};

/** These brokers send prices on the order socket, so a primary without an order stream opens it for prices alone. */
const priceSockets: Partial<Record<BrokersAlias, OrderStream>> = {
  [BrokersAlias.Zerodha]: useZerodhaTicker,
  [BrokersAlias.KAMBALA]: useKambalaSocket,
};

/** A real account that stands in for paper trading is streamed as a paper account. */
const streamKind = ({ tempName, brokerName }: BrokerAccount): BrokersAlias => tempName || brokerName;

/** Streams the orders of every account that takes part in trading; on paper, of the paper account. Shows nothing. */
export const MultiBrokerSubscriptions = () => {
  const cache = useQueryClient();
  // A layout effect runs before the effect of any stream asks for a new socket.
  useLayoutEffect(closeEarlierXtsSockets, []);
  // Drawn again with every change of the store, the component follows accounts and settings without watching them.
  const { primaryBroker } = useInstrumentStoreContext();
  const accounts = cache.getQueryData(brokerAccountsKey)?.data ?? [];
  const isPaper = accounts.length === 0 || setting(cache.getQueryData(userSettingsKey), 'isPaperMode');
  const streaming = isPaper ? [primaryBroker] : accounts.filter(takesPart);
  const isPrimaryStreamed = !isPaper && streaming.some(({ id }) => id === primaryBroker.id);
  return (
    <>
      {streaming.map((account) => (
        <BrokerSubscriptionComponent
          key={`${streamKind(account)} ${account.id}`}
          broker={account}
          useStream={orderStreamHookMap[streamKind(account)]}
        />
      ))}
      {!isPrimaryStreamed && (
        <BrokerSubscriptionComponent
          key={`${primaryBroker.brokerName} ${primaryBroker.id}`}
          broker={primaryBroker}
          useStream={priceSockets[primaryBroker.brokerName]}
        />
      )}
    </>
  );
};

interface SubscriptionProps {
  broker: BrokerAccount;
  /** The kind of an account never changes while it is mounted, so the same hook runs each time. */
  useStream: OrderStream | undefined;
}

const BrokerSubscriptionComponent = ({ broker, useStream }: SubscriptionProps): ReactNode => {
  useSessionWatch(broker);
  return useStream?.(broker) ?? null;
};
