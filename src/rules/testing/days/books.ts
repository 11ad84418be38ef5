import type { Sandbox, TradingAccount } from '../../../../sandbox';
import type { User } from '../../../../sandbox/services/userStore';
import { type BrokerAccount, now } from '../../../model';
import { diary } from './diary';

export interface BookedOrder {
  id: string;
  symbol: string;
  side: 'BUY' | 'SELL';
  placedAt: number;
  /** Nothing while it is open. */
  endedAt?: number;
  /** In units: what is open, and what was when the order was withdrawn. */
  open: number;
  withdrawn?: number;
}

/** What an account has traded and holds, as its broker knows it. */
export interface Book {
  name: string;
  /** What a notice may call the account. */
  names: string[];
  /** The option that the account trades for one of the primary's. */
  copyOf(symbol: string): string;
  /** Without those that were refused. */
  orders(): BookedOrder[];
  refused(): Pick<BookedOrder, 'symbol' | 'side' | 'placedAt'>[];
  lastOrderAt(): number;
  /** How long an order may have waited its turn before the broker saw it, in milliseconds. */
  longestWait: number;
  holdings(): Record<string, number>;
}

const shifted = (symbol: string, strikes: number) => {
  const [underlying, expiry, type, strike] = symbol.split(' ');
  const points = (underlying === 'NIFTY' ? 50 : 100) * (type === 'CE' ? strikes : -strikes);
  return [underlying, expiry, type, Number(strike) + points].join(' ');
};

export const bookOf = (
  client: TradingAccount,
  { role, copy_to, rate_limit }: Partial<BrokerAccount>,
): Book => ({
  name: client.clientCode,
  names: [client.clientCode, client.credentials.interactiveUserId],
  copyOf: (symbol) => shifted(symbol, role === 'primary' ? 0 : Number(copy_to ?? 0)),
  orders: () =>
    client.orders
      .filter(({ status }) => status !== 'rejected')
      .map(({ id, contract, side, placedAt, changedAt, status, quantity, filledQuantity }) => {
        const isOver = status === 'filled' || status === 'cancelled';
        const unfilled = quantity - filledQuantity;
        const rest = isOver ? { endedAt: changedAt, open: 0, withdrawn: unfilled } : { open: unfilled };
        return { id, symbol: contract.symbol, side, placedAt, ...rest };
      }),
  refused: () =>
    client.orders
      .filter(({ status }) => status === 'rejected')
      .map(({ contract, side, placedAt }) => ({ symbol: contract.symbol, side, placedAt })),
  lastOrderAt: () => client.orders.at(-1)?.placedAt ?? 0,
  longestWait: rate_limit ? 5000 : 0,
  holdings: () => client.holdings(),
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
