import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { useXtsOrderBook } from '../../execution/page';
import { usePriceLegs } from '../../marketdata/page';
import { BrokersAlias } from '../../model';
import { instrumentsOf, useInstrumentStoreContext, useInstruments } from '../../model/page';
import { limitOrderKey } from '../../orderupdates';
import { isOpen, ordersIn, type ReportedOrder, rowsOf } from '../../orderupdates/page';

/** The last open order of each instrument, which the instrument's price may fill. */
export const waitingOrders = (orders: readonly ReportedOrder[]): Map<string, ReportedOrder> => {
  // An order has no id until the account service answers. If the tick filled it before, it would fill a second time.
  const known = orders.filter(({ id }) => id !== '');
  // A change shows as a further row until the account service has answered: the last one counts.
  const current = new Map(known.map((order) => [order.id, order]));
  const open = [...current.values()].filter(isOpen);
  return new Map(open.map((order) => [String(order.instrumentId), order]));
};

/** Hands the open orders of the paper account to the tick, which fills them. Shows nothing. */
export const PaperLimitOrders = () => {
  const cache = useQueryClient();
  const { positionBroker, thirdPartyBroker } = useInstrumentStoreContext();
  const instruments = useInstruments();
  const { data } = useXtsOrderBook(positionBroker);
  const { brokerName } = positionBroker;
  const priceLegs = usePriceLegs();

  useEffect(() => {
    if (brokerName !== BrokersAlias.PAPERTRADE) return;
    const prices = instruments && instrumentsOf(instruments, thirdPartyBroker);
    /** The order may be older than the account whose broker sends the prices. */
    const withPresentId = (order: ReportedOrder): ReportedOrder => {
      const option = prices?.bySymbol(order.tradingSymbol);
      return prices && option ? { ...order, instrumentId: prices.idOf(option) } : order;
    };
    const orders = ordersIn(rowsOf(data?.data, brokerName), brokerName);
    const waiting = waitingOrders(orders.map(withPresentId));
    for (const [instrument, order] of waiting) cache.setQueryData(limitOrderKey(instrument), order);
    // The chain may no longer show these options.
    priceLegs(
      [...waiting.values()].map(({ tradingSymbol, instrumentId }) => ({
        tradingSymbol,
        instrumentId: Number(instrumentId) || instrumentId,
      })),
    );
    // Remove outdated entries: after a change to live trading, the tick would fill them at the broker.
    return () => {
      for (const instrument of waiting.keys()) {
        cache.removeQueries({ queryKey: limitOrderKey(instrument), exact: true });
      }
    };
  }, [cache, data, brokerName, priceLegs, instruments, thirdPartyBroker]);
  return null;
};
