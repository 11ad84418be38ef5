import { upstoxOrder } from '../brokers/upstox';
import type { Order, TradingAccount } from '../exchange/tradingAccount';
import { acceptSockets } from '../http/sockets';
import { refuseUnless } from '../refusal';
import { frameOf, isFill, type OrderGround, OrderLines, report } from './orderLines';

const orderUpdate = (account: TradingAccount, order: Order) => ({
  update_type: 'order',
  ...upstoxOrder(account, order),
});

/** Upstox's portfolio stream. The address that the authorize call hands out is good for one connection. */
export const openUpstoxOrders = ({ server, exchange, faults }: OrderGround): OrderLines => {
  const lines = new OrderLines(faults, {
    service: 'upstoxorders',
    order: (account, order, change) => (isFill(change) ? undefined : frameOf(orderUpdate(account, order))),
    trade: (account, { order }) =>
      frameOf(orderUpdate(account, order), {
        Message: 'position',
        instrument_token: order.contract.ids.Upstox,
      }),
  });
  const usedCodes = new Set<string>();
  acceptSockets(server, '/upstox-orders', (query) => {
    const session = exchange.session('Upstox', query.get('code') ?? '');
    refuseUnless(!usedCodes.has(session.token), 'The address has been used', 401);
    usedCodes.add(session.token);
    return (socket) => report(lines, session, socket);
  });
  return lines;
};
