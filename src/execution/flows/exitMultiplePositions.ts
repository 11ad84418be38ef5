import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import type { LogContext } from '../../gateway';
import { type BrokerAccount, setting, userSettingsKey } from '../../model';
import { getExchangeId } from '../../model/page';
import { createOrderPromises } from '../placement/createOrderPromises';
import type { OrderExecutor, OrderLeg } from '../records';
import { runExecutors, type SetTimestamp } from './runExecutors';

interface LegOrders {
  legs: OrderLeg[];
  cache: QueryClient;
  setTimestamp: SetTimestamp;
  primaryBroker: BrokerAccount;
  logContext?: LogContext;
}

const executorsOf = async (leg: OrderLeg, orders: LegOrders): Promise<OrderExecutor[]> => {
  const { tradingSymbol, positionBroker } = leg;
  const { brokerName } = orders.primaryBroker;
  return createOrderPromises({
    queryClient: orders.cache,
    positionBroker: positionBroker ?? orders.primaryBroker,
    isSingleOrder: positionBroker !== undefined,
    // The primary's id is the one that has a price; each account looks up its own.
    instrumentID: (await getExchangeId(tradingSymbol, brokerName)) || 0,
    instrumentBroker: brokerName,
    strikePrice: leg.strikePrice,
    orderQuantity: Math.abs(leg.netQuantity),
    type: leg.derivativeType,
    instrumentName: tradingSymbol.split(' ')[0] ?? '',
    orderSide: leg.action,
    tradingSymbol,
    logContext: orders.logContext,
    returnExecutors: true,
  });
};

/** Places ready-made legs, entries as well as exits: the door of the rules and of the reconcile engine. */
export const exitMultiplePositions = async (orders: LegOrders): Promise<'successful'> => {
  const { legs, cache, setTimestamp, logContext } = orders;
  const executorsFor = async (side: OrderLeg['action']) => {
    const placed = legs.filter(({ action, netQuantity }) => action === side && netQuantity !== 0);
    return (await Promise.all(placed.map((leg) => executorsOf(leg, orders)))).flat();
  };
  try {
    const buys = await executorsFor('BUY');
    const sells = await executorsFor('SELL');
    const isSellFirst = setting(cache.getQueryData(userSettingsKey), 'isSellFirst');
    await runExecutors({
      buys,
      sells,
      sellFirst: isSellFirst && logContext?.isSellFirstCheck === true,
      cache,
      setTimestamp,
    });
  } catch (failure) {
    console.error('Error placing the legs:', failure);
    enqueueSnackbar('Exit positions failed.', { variant: 'error' });
  }
  return 'successful';
};
