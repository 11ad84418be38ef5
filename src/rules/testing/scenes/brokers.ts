import type { Fault, Order, Sandbox, TradingAccount } from '../../../../sandbox';
import { Refusal } from '../../../../sandbox/refusal';
import { type BrokerAccount, now } from '../../../model';
import { diary } from '../common/diary';
import { LOT } from '../common/options';
import { fillImmediateOrders, serviceOf } from '../common/weather';

export { LOT };

const NEAR = 'NIFTY 11AUG2026 ';
/** "CE 24500" is an option of the nearest expiry. */
export const symbolOf = (option: string) => NEAR + option;
export const withoutExpiry = (holdings: Record<string, number>) =>
  Object.fromEntries(Object.entries(holdings).map(([symbol, units]) => [symbol.replace(NEAR, ''), units]));

/** A broker answers with a refusal, or takes an order and rejects it then, or the exchange cancels it. */
export const waysToRefuse = ['refuses', 'rejects', 'cancels'] as const;
/** A broker takes an order and rejects it seconds later, or one lot fills and the exchange cancels the rest. */
export const slowWaysToRefuse = ['rejects late', 'cuts short'] as const;
export type Refusing = (typeof waysToRefuse)[number] | (typeof slowWaysToRefuse)[number];
export const REJECTED_AFTER_MS = 2500;

/** What brokers answer to whoever sends too many orders in a second. */
export const tooSoon = {
  'in words': () => new Refusal('You have reached max limit of orders'),
  'by status': () => new Refusal('Too many requests', 429),
};

const CANCELLED = 'Cancelled by the exchange';
const isWorking = ({ status }: Order) => /waiting|open|replaced/.test(status);

const waitingAt = ({ orders }: TradingAccount, option: string) =>
  orders.filter(
    (order) => order.side === 'BUY' && order.contract.symbol === symbolOf(option) && isWorking(order),
  );

export interface Holders {
  /** The first is the primary. */
  accounts: Partial<BrokerAccount>[];
  /** What each account holds at the start, in units; the last goes for all that follow. */
  holds: Record<string, number>[];
  /** The positions have been held since the day before, and were not traded today. */
  isCarried?: boolean;
  /** Immediate orders fill at once, though other orders take a moment. */
  fillsAtOnce?: boolean;
  /** Each broker takes only this many orders in a second, and refuses the others. */
  limit?: { orders: number; refuses: keyof typeof tooSoon };
}

/** The accounts at their brokers, who do what a test tells them. An account is known by its place. */
export const openBrokers = (
  { exchange, market, faults }: Sandbox,
  { accounts, holds, isCarried, fillsAtOnce, limit }: Holders,
) => {
  const clients = accounts.map(({ brokerName }, place) =>
    exchange.open(brokerName!, { clientCode: place ? `FAMILY${place}` : 'PRIMARY' }),
  );
  if (fillsAtOnce) clients.forEach(fillImmediateOrders);
  const placeNow = clients.map((client) => client.place.bind(client));
  const trade = (account: number, option: string, units: number) =>
    placeNow[account]!({
      ...{ contract: market.contract(symbolOf(option))!, limitPrice: 0, triggerPrice: 0, tag: '' },
      ...{ side: units > 0 ? 'BUY' : 'SELL', quantity: Math.abs(units) },
    });
  const holdingsOf = (client: TradingAccount) => withoutExpiry(client.holdings());

  /** When each account's broker was asked to take an order, whether he took it or not. */
  const asked: number[][] = clients.map(() => []);
  const takenAt: number[][] = clients.map(() => []);
  const isTooSoon = (account: number) =>
    limit && takenAt[account]!.filter((time) => time > now() - 1000).length >= limit.orders;
  const beforeNext: ((() => void) | undefined)[] = [];
  const refusals = clients.map(() => new Set<{ options: readonly string[]; way: Refusing }>());
  const isRefused = (account: number, { side, contract }: Pick<Order, 'side' | 'contract'>, way: Refusing) =>
    side === 'BUY' &&
    [...refusals[account]!].some(
      (each) => each.way === way && each.options.some((option) => symbolOf(option) === contract.symbol),
    );

  for (const [account, client] of clients.entries()) {
    for (const [option, units] of Object.entries(holds[account] ?? holds.at(-1)!)) {
      const contract = market.contract(symbolOf(option))!;
      if (isCarried) client.carry(contract, units, market.price(contract));
      else trade(account, option, units);
    }
    const tell = (
      what: string,
      { side, quantity, contract }: Pick<Order, 'side' | 'quantity' | 'contract'>,
    ) => diary.note(`${client.clientCode} ${what} ${side} ${quantity} ${contract.symbol.replace(NEAR, '')}`);
    client.on('order', (order, change) => tell(change, order));
    client.place = (terms) => {
      asked[account]!.push(now());
      beforeNext[account]?.();
      beforeNext[account] = undefined;
      if (isTooSoon(account)) throw tooSoon[limit!.refuses]();
      takenAt[account]!.push(now());
      if (!isRefused(account, terms, 'refuses')) return placeNow[account]!(terms);
      tell('refuses', terms);
      throw new Refusal('RMS: blocked');
    };
    client.rejects = (order) => (isRefused(account, order, 'rejects') ? 'RMS: margin exceeds' : undefined);
    client.cancels = (order) => {
      if (isRefused(account, order, 'cancels')) return CANCELLED;
      if (isRefused(account, order, 'rejects late')) {
        client.fillsAtMost.set(order, 0);
        setTimeout(
          () => isWorking(order) && client.reject(order.id, 'RMS: margin exceeds'),
          REJECTED_AFTER_MS,
        );
      }
      // What the trader orders past the program fills whole, because nobody would place the rest of it again.
      if (order.tag && isRefused(account, order, 'cuts short')) client.fillsAtMost.set(order, LOT);
      return undefined;
    };
    client.on('trade', ({ order }) => {
      if (client.fillsAtMost.has(order) && isWorking(order)) client.cancel(order.id, CANCELLED);
    });
  }

  return {
    clients,
    holdings: () => clients.map(holdingsOf),
    /** Trades past the program: buys or, where the units are below zero, sells. */
    trade: (account: number, option: string, units: number) => void trade(account, option, units),
    asked,
    /** Lets something happen just before the account's next order comes to the market. */
    beforeNextOrder: (account: number, happen: () => void) => {
      beforeNext[account] = happen;
    },
    /** Lets an account's broker refuse the exits of these options, until the returned function is called. */
    refuse: (account: number, options: readonly string[], way: Refusing = 'refuses') => {
      const refusal = { options, way };
      refusals[account]!.add(refusal);
      return () => {
        diary.note(`${clients[account]!.clientCode} takes exits again`);
        refusals[account]!.delete(refusal);
      };
    },
    /** Lets an account's orders rest at their limit, until the returned function is called. */
    rest: (account: number) => {
      const client = clients[account]!;
      client.matchAll = () => {};
      return () => {
        diary.note(`${client.clientCode} fills again`);
        Reflect.deleteProperty(client, 'matchAll');
      };
    },
    /** Lets the requests to an account's broker meet a fault, until the returned function is called. */
    fail: (account: number, fault: Fault) =>
      faults.set(serviceOf(clients[account]!), fault, { isFirst: true }),
    /** The units that an account's broker has taken orders to buy, except for a stop order that still waits. */
    bought: (account: number, option: string) => {
      const { orders, fillsAtMost } = clients[account]!;
      return orders
        .filter(({ side, contract }) => side === 'BUY' && contract.symbol === symbolOf(option))
        .filter(({ status }) => status !== 'waiting')
        .map((order) =>
          isWorking(order) ? (fillsAtMost.get(order) ?? order.quantity) : order.filledQuantity,
        )
        .reduce((sum, units) => sum + units, 0);
    },
    /** Whether an order to buy the option waits at the broker. Where nothing is sold, it would open a position. */
    waiting: (account: number, option: string) => waitingAt(clients[account]!, option).length > 0,
    /** In the account's order book. */
    cancelOrders: (account: number, option: string) => {
      for (const { id } of waitingAt(clients[account]!, option)) clients[account]!.cancel(id);
    },
    /** Buys back what is sold, past the program. */
    closeAtBroker: (account: number, option: string, units: number) => {
      const client = clients[account]!;
      const { depth } = client;
      client.depth = Number.POSITIVE_INFINITY;
      const closed = Math.min(units, -(holdingsOf(client)[option] ?? 0));
      if (closed > 0) trade(account, option, closed);
      client.depth = depth;
    },
  };
};
