import type { QueryClient } from '@tanstack/react-query';
import type { FlowResult } from '../execution';
import { createOrderPromises, runExecutors } from '../execution/page';
import type { LogContext } from '../gateway';
import { type BrokerAccount, type BrokersAlias, readOrderTag, type Side, withStopLossTag } from '../model';
import { getExchangeId } from '../model/page';
import type { ReportedOrder } from './duties/format';

/** A stop-loss order that is to stand at the primary account's broker. */
interface StopLossOrder {
  tradingSymbol: string;
  /** In units. */
  qty: number;
  /** Trigger and limit price in one. */
  stopPrice: number | string;
  orderSide: Side;
  /** The order tag; "PV SL" when absent. */
  OrderUniqueIdentifier?: string;
  logContext?: LogContext;
}

interface Surroundings {
  cache: QueryClient;
  positionBroker?: BrokerAccount;
  /** The kind of broker whose instrument ids the quote cache uses. */
  thirdPartyBroker: BrokersAlias;
  setTimestamp: (orderId: string, time: number) => void;
}

/** Places a stop-loss order at the primary account. The placement core tells the user of a failure. */
export const placeStopLossOrder = async (
  order: StopLossOrder,
  { cache, positionBroker, thirdPartyBroker, setTimestamp }: Surroundings,
): Promise<FlowResult> => {
  const { tradingSymbol, qty, stopPrice, orderSide, logContext } = order;
  try {
    const orders = createOrderPromises({
      queryClient: cache,
      positionBroker,
      instrumentID: (await getExchangeId(tradingSymbol, thirdPartyBroker)) ?? 0,
      instrumentBroker: thirdPartyBroker,
      orderQuantity: qty,
      orderSide,
      orderType: 'SL',
      limitPrice: Number(stopPrice),
      tradingSymbol,
      logContext,
      returnExecutors: true,
      orderUniqueIdentifier: order.OrderUniqueIdentifier || withStopLossTag(undefined),
    });
    return await runExecutors({ sells: orders, cache, setTimestamp });
  } catch (failure) {
    console.error('Error placing a stop-loss order:', failure);
    return 'refused';
  }
};

type Ended = Pick<ReportedOrder, 'tag' | 'stopPrice' | 'reason' | 'state'>;

/** Whether the exchange has refused a stop loss because it is too far from the market. */
export const isTooFar = ({ tag, stopPrice, reason }: Ended): boolean =>
  readOrderTag(tag).isStopLoss && stopPrice > 0 && reason.includes('price is out of the');

export const isRefusedStopLoss = (order: Ended): boolean =>
  isTooFar(order) || (readOrderTag(order.tag).isStopLoss && order.state === 'rejected');
