import { type InstrumentId, now, readSymbol } from '../../model';
import { cacheFamily } from '../../model/page';
import { limitOrderKey } from '../../orderupdates';
import type { TickPage } from './tickPage';

const watches = cacheFamily(limitOrderKey);

/** Fills the open paper order of an instrument once its price is better than the order's limit. */
export const handleLimitOrders = (id: InstrumentId, price: number, { cache, buy, sell }: TickPage): void => {
  const watch = watches.read(cache, id);
  if (!watch) return;
  const { side, limitPrice, tradingSymbol, quantity } = watch;
  const isBuy = side === 'BUY';
  if (!side || (isBuy ? price >= limitPrice : price <= limitPrice)) return;

  // The watch is removed before the order is on its way, so that the next tick does not fill the order again.
  cache.removeQueries({ queryKey: limitOrderKey(id), exact: true });
  const order = {
    tradingSymbol,
    order_id: Number(watch.id),
    logContext: {
      strikePrice: String(readSymbol(tradingSymbol).strike),
      message: 'User Action Limit Orders Triggered',
      executedAt: now(),
    },
  };
  if (isBuy) void buy({ ...order, exitQty: quantity });
  else void sell({ ...order, orderQuantity: quantity, isHedge: false });
};
