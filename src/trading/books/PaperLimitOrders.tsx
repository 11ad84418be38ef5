import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { useXtsOrderBook } from '../../execution/page';
import { BrokersAlias } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { limitOrderKey } from '../keys';
import type { NormalizedOrder } from '../records';
import { rowsOf } from './normalizeRows';
import { transformOrderData } from './orderFields';

/** For each instrument the open order that its price may fill, the last of them; nothing when none is open. */
export const waitingOrders = (
  orders: readonly NormalizedOrder[],
): Map<number, NormalizedOrder | undefined> => {
  // Filled without its id, an order that the account service has not answered would fill a second time.
  const known = orders.filter(({ AppOrderID }) => AppOrderID !== undefined);
  // A change shows as a further row until then: the last one counts.
  const current = new Map(known.map((order) => [String(order.AppOrderID), order]));
  const waiting = new Map<number, NormalizedOrder | undefined>();
  for (const order of current.values()) {
    const instrument = Number(order.instrumentId);
    const isOpen = order.OrderStatus !== 'Execute' && order.OrderStatus !== 'Cancelled';
    waiting.set(instrument, isOpen ? order : waiting.get(instrument));
  }
  return waiting;
};

/** Hands the open orders of the paper account to the tick, which fills them. Shows nothing. */
export const PaperLimitOrders = () => {
  const cache = useQueryClient();
  const { positionBroker } = useInstrumentStoreContext();
  const { data } = useXtsOrderBook(positionBroker);
  const { brokerName } = positionBroker;

  useEffect(() => {
    if (brokerName !== BrokersAlias.PAPERTRADE) return;
    const orders = transformOrderData(rowsOf(data?.data, brokerName), brokerName);
    for (const [instrument, order] of waitingOrders(orders)) {
      const key = limitOrderKey(instrument);
      if (order) cache.setQueryData(key, order);
      else cache.removeQueries({ queryKey: key, exact: true });
    }
  }, [cache, data, brokerName]);
  return null;
};
