import { BrokersAlias, type InstrumentData, utcDay } from '../../model';
import { instrumentsOf } from '../../model/page';
import { type BrokerRow, numberIn, rowsAt, textIn } from '../brokerRows';
import type { HeldOption, PositionsFormat } from './format';

/** Paper positions are what the executed orders of the paper order book come to. */
export const paperTrade: PositionsFormat = {
  ...rowsAt('data'),
  merge: (orders, market) => {
    const positions = new Map<unknown, BrokerRow[]>();
    for (const order of orders) {
      if (order.status !== 'Execute') continue;
      const id = market ? presentId(order, market) : order.instrument_token;
      const earlier = positions.get(id);
      if (earlier) earlier.push(order);
      else positions.set(id, [order]);
    }
    return [...positions].flatMap(([instrument_token, all]) => {
      const executed = ofToday(all);
      return executed.length > 0 ? { ...all[0], instrument_token, executed } : [];
    });
  },
  read: ({ tradingsymbol, instrument_token, exchange, executed }) => ({
    tradingSymbol: textIn(tradingsymbol),
    instrumentId: Number(instrument_token) || textIn(instrument_token),
    exchangeSegment: textIn(exchange),
    ...calculateOrderStats(executed as BrokerRow[]),
  }),
};

/**
 * An order keeps the option's id of the broker whose account was the primary then. Another primary's broker has an id of
 * its own, and by the old one no price would reach the position, and no exit close it.
 */
const presentId = (
  { instrument_token: id, tradingsymbol }: BrokerRow,
  { instruments, feedBroker }: { instruments: InstrumentData; feedBroker: BrokersAlias },
): unknown => {
  const idAt = (broker: BrokersAlias) => {
    const list = instrumentsOf(instruments, broker);
    const row = list.bySymbol(textIn(tradingsymbol));
    return row && textIn(list.idOf(row));
  };
  const present = idAt(feedBroker);
  // An expired option is in no list any more.
  if (!present) return id;
  const isKnown = [feedBroker, ...Object.values(BrokersAlias)].some((broker) => idAt(broker) === textIn(id));
  return isKnown ? present : id;
};

/**
 * Today's orders, after one that stands for what was carried in. The paper order book goes back to the first day, but
 * what earlier days have earned does not count in today's MTM.
 */
const ofToday = (executed: BrokerRow[]): BrokerRow[] => {
  const isEarlier = ({ order_timestamp: time }: BrokerRow) => Boolean(time) && textIn(time) < utcDay();
  const earlier = executed.filter(isEarlier);
  const { netQuantity, avgBuyPrice, avgSellPrice } = calculateOrderStats(earlier);
  const [transaction_type, price] = netQuantity > 0 ? ['buy', avgBuyPrice] : ['sell', avgSellPrice];
  const carried = { transaction_type, price, quantity: Math.abs(netQuantity) };
  const today = executed.filter((order) => !isEarlier(order));
  return netQuantity === 0 ? today : [carried, ...today];
};

/** What a list of executed orders of one option comes to. */
const calculateOrderStats = (
  orders: BrokerRow[],
): Omit<HeldOption, 'tradingSymbol' | 'instrumentId' | 'exchangeSegment'> => {
  const [bought, buyValue] = totalOf(orders, 'buy');
  const [sold, sellValue] = totalOf(orders, 'sell');
  return {
    netQuantity: bought - sold,
    closedBuyQuantity: bought,
    closedSellQuantity: sold,
    avgBuyPrice: bought && buyValue / bought,
    avgSellPrice: sold && sellValue / sold,
  };
};

const totalOf = (orders: BrokerRow[], side: string): [quantity: number, value: number] => {
  let quantity = 0;
  let value = 0;
  for (const order of orders) {
    if (textIn(order.transaction_type).toLowerCase() !== side) continue;
    quantity += numberIn(order.quantity);
    value += numberIn(order.quantity) * numberIn(order.price);
  }
  return [quantity, value];
};
