import type { Sandbox, TradingAccount } from '../../../../sandbox';
import type { User } from '../../../../sandbox/services/userStore';
import { type BrokerAccount, now } from '../../../model';
import { diary } from '../common/diary';
import { LOT } from '../common/options';
import { hideCarried } from '../figures/truth';
import type { Day } from './plan';

export interface BookedOrder {
  id: string;
  symbol: string;
  side: 'BUY' | 'SELL';
  quantity: number;
  placedAt: number;
  /** Undefined while the order is open. */
  endedAt?: number;
  /** In units: what is open now, and what was open when the order was withdrawn. */
  open: number;
  withdrawn?: number;
}

/** What an account has traded and holds, as its broker knows it. */
export interface Book {
  name: string;
  /** The names by which a notice may call the account. */
  names: string[];
  /** The option that the account trades for one of the primary's. */
  copyOf(symbol: string): string;
  /** All orders but the refused ones. */
  orders(): BookedOrder[];
  refused(): Pick<BookedOrder, 'symbol' | 'side' | 'placedAt'>[];
  lastOrderAt(): number;
  /** How long an order may have waited its turn before the broker saw it, in milliseconds. */
  longestWait: number;
  holdings(): Record<string, number>;
}

const shifted = (symbol: string, strikes: number, interval: number) => {
  const [underlying, expiry, type, strike] = symbol.split(' ');
  const points = (underlying === 'NIFTY' ? interval : 100) * (type === 'CE' ? strikes : -strikes);
  return [underlying, expiry, type, Number(strike) + points].join(' ');
};

/** What the primary may have sold on the day before. */
export const CARRIED = ['NIFTY 11AUG2026 CE 24600', 'NIFTY 11AUG2026 PE 24400'];

/** Carries a call and a put into the day. Returns those of them that the trader has chosen not to see. */
export const carryIn = (
  client: TradingAccount,
  { multiplier = 1, copy_to, role }: Partial<BrokerAccount>,
  { carried, settings }: Pick<Day, 'carried' | 'settings'>,
): Record<string, number> => {
  if (!carried) return {};
  const units = -LOT * Math.max(1, Math.floor(carried * Number(multiplier)));
  const strikes = role === 'primary' ? 0 : Number(copy_to ?? 0);
  const symbols = CARRIED.map((symbol) => shifted(symbol, strikes, Number(settings.nifty_interval ?? 50)));
  for (const symbol of symbols) {
    const contract = client.market.contract(symbol)!;
    client.carry(contract, units, client.market.price(contract));
  }
  if (settings.isNetWise !== 0) return {};
  hideCarried(client);
  return Object.fromEntries(symbols.map((symbol) => [symbol, units]));
};

export const bookOf = (
  client: TradingAccount,
  { role, copy_to, rate_limit }: Partial<BrokerAccount>,
  interval: number,
  hidden: Record<string, number> = {},
): Book => ({
  name: client.clientCode,
  names: [client.clientCode, client.credentials.interactiveUserId],
  copyOf: (symbol) => shifted(symbol, role === 'primary' ? 0 : Number(copy_to ?? 0), interval),
  orders: () =>
    client.orders
      .filter(({ status }) => status !== 'rejected')
      .map(({ id, contract, side, placedAt, changedAt, status, quantity, filledQuantity }) => {
        const isOver = status === 'filled' || status === 'cancelled';
        const unfilled = quantity - filledQuantity;
        const rest = isOver ? { endedAt: changedAt, open: 0, withdrawn: unfilled } : { open: unfilled };
        return { id, symbol: contract.symbol, side, quantity, placedAt, ...rest };
      }),
  refused: () =>
    client.orders
      .filter(({ status }) => status === 'rejected')
      .map(({ contract, side, placedAt }) => ({ symbol: contract.symbol, side, placedAt })),
  lastOrderAt: () => client.orders.at(-1)?.placedAt ?? 0,
  longestWait: rate_limit ? 5000 : 0,
  holdings: () => {
    const held = client.holdings();
    for (const [symbol, units] of Object.entries(hidden)) held[symbol] = (held[symbol] ?? 0) - units;
    return Object.fromEntries(Object.entries(held).filter(([, net]) => net !== 0));
  },
});

/** On paper the account service is the broker. */
export const paperBookOf = ({ store }: Sandbox['accountService'], user: User): Book => {
  const times = new Map<number, { placedAt: number; endedAt?: number }>();
  const save = store.save.bind(store);
  store.save = (change) => {
    const { paperOrder } = change;
    if (paperOrder) {
      const { order_id, status, transaction_type, quantity, tradingsymbol } = paperOrder;
      diary.note(`PAPER ${status} ${transaction_type} ${quantity} ${tradingsymbol}`);
      const time = times.get(order_id) ?? { placedAt: now() };
      times.set(order_id, status === 'New' ? time : { endedAt: now(), ...time });
    }
    return save(change);
  };
  const orders = () => user.paperOrders.filter(({ status }) => status !== 'Cancelled');
  return {
    name: 'PAPER',
    names: ['PaperTrade'],
    copyOf: (symbol) => symbol,
    orders: () =>
      orders().map((order) => ({
        id: String(order.order_id),
        symbol: order.tradingsymbol,
        side: order.transaction_type as 'BUY' | 'SELL',
        quantity: Number(order.quantity),
        ...times.get(order.order_id)!,
        open: order.status === 'New' ? Number(order.quantity) : 0,
      })),
    refused: () => [],
    lastOrderAt: () => Math.max(0, ...[...times.values()].map(({ placedAt }) => placedAt)),
    longestWait: 0,
    holdings: () => {
      const held: Record<string, number> = {};
      for (const { tradingsymbol, transaction_type, quantity, status } of orders())
        if (status === 'Execute')
          held[tradingsymbol] =
            (held[tradingsymbol] ?? 0) + Number(quantity) * (transaction_type === 'BUY' ? 1 : -1);
      return Object.fromEntries(Object.entries(held).filter(([, net]) => net !== 0));
    },
  };
};
