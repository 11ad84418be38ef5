import type { QueryClient } from '@tanstack/react-query';
import { isStopPassed } from '../../execution/page';
import { registerOrderBook, registerOrdersLeft, type UnshownTrade } from '../../execution/reports';
import type { ListedOrder } from '../../execution/underway';
import { quoteKey } from '../../marketdata';
import { readOrderTag, setting, userSettingsKey } from '../../model';
import { getInstrumentData } from '../../model/page';
import type { CachedBooks } from '../books/cachedBooks';
import { type OrderDesk, withdrawOrder } from './changes';
import { sellsAgain } from './followUp';
import { type ReportedOrder, wasTakenBack } from './format';

type SidedOrder = ReportedOrder & Pick<ListedOrder, 'side'>;

/** Whether an order's stop price has been passed, also by the last price: not every broker tells of it at once. */
const isTriggered = (cache: QueryClient, { side, stopPrice, ...order }: SidedOrder): boolean =>
  order.unfilled < order.quantity ||
  isStopPassed({ side, stopPrice }, cache.getQueryData(quoteKey(order.instrumentId)) ?? 0);

const isWaiting = (order: SidedOrder): boolean =>
  order.id !== '' && order.unfilled > 0 && order.state !== 'filled' && !wasTakenBack(order);

const isSided = (order: ReportedOrder): order is SidedOrder => Boolean(order.side);

/** Whether a stop order still waits for its trigger, perhaps all day. */
export const awaitsTrigger = (cache: QueryClient, order: ReportedOrder): boolean =>
  order.stopPrice > 0 && isSided(order) && !isTriggered(cache, order);

const mayFill = (cache: QueryClient, order: SidedOrder): boolean =>
  isWaiting(order) && !awaitsTrigger(cache, order);

const sidedOrders = ({ orders }: CachedBooks): SidedOrder[] => orders.filter(isSided);

const asListed = ({ stopPrice, limitPrice, tag, ...order }: SidedOrder): ListedOrder => {
  const { id, tradingSymbol, side, quantity, unfilled } = order;
  return {
    id,
    tradingSymbol,
    side,
    quantity,
    unfilled,
    isStop: stopPrice > 0,
    stopPrice,
    limitPrice,
    isOwn: readOrderTag(tag).isOwn,
  };
};

/** By option and side: the units that the program's own orders have traded today and the positions do not show yet. */
const unshownTrades = (books: CachedBooks): UnshownTrade[] => {
  const own = sidedOrders(books).filter(({ tag }) => readOrderTag(tag).isOwn);
  const sides = new Map(own.map((order) => [`${order.side} ${order.tradingSymbol}`, order]));
  return [...sides.values()].map((order) => ({
    tradingSymbol: order.tradingSymbol,
    side: order.side,
    unshown: books.lackingBy(order),
  }));
};

/** Tells the placement core which orders an earlier page has left at the broker, and what its orders have traded. */
export const handOverOrders = async ({ cache, account }: OrderDesk, books: CachedBooks): Promise<void> => {
  await getInstrumentData();
  // With the order type "Market", only an order that the trader has priced himself has a limit, and is meant to wait.
  const areLimitsOwn = setting(cache.getQueryData(userSettingsKey), 'open_order_type') !== 'Market';
  const isLeft = (order: SidedOrder) =>
    readOrderTag(order.tag).isOwn &&
    !order.stopPrice &&
    (areLimitsOwn || !order.limitPrice) &&
    mayFill(cache, order);
  const ordersLeft = () => sidedOrders(books).filter(isLeft).map(asListed);
  registerOrdersLeft(cache, account.id, ordersLeft, () => unshownTrades(books));
};

/** Lends an account's order book to the placement core until the returned function is called. */
export const lendOrders = (deskNow: () => OrderDesk, books: CachedBooks): (() => void) => {
  const { cache, account } = deskNow();
  const orders = () => sidedOrders(books);
  const open = () => orders().flatMap((order) => (mayFill(cache, order) ? asListed(order) : []));
  return registerOrderBook(cache, account.id, {
    open,
    waiting: () =>
      books.unread.has('orderBook')
        ? undefined
        : orders().flatMap((order) => (isWaiting(order) ? asListed(order) : [])),
    ofToday: () => orders().map(asListed),
    unfilledOf: (id) => books.orders.find((order) => order.id === id)?.unfilled,
    readOpen: async () => {
      // Brokers' rows cannot be read without the instrument lists.
      await getInstrumentData();
      return (await books.read('orderBook')) ? open() : undefined;
    },
    sellsAgain: () => sellsAgain(deskNow()),
    withdraw: async (id) => {
      const order = books.orders.find((each) => each.id === id);
      if (order) await withdrawOrder(deskNow(), order);
    },
  });
};
