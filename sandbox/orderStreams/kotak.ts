import { kotakOrder, kotakPosition, kotakSessionId } from '../brokers/kotak';
import { acceptSockets, onRequest } from '../http/sockets';
import { refuseUnless } from '../refusal';
import { type OrderGround, OrderLines, report } from './orderLines';

/** JSON without any double quote. */
const CONNECTION_REQUEST = /^\{type:cn,Authorization:([^,"]+),Sid:([^,"]+),src:WEB\}$/;

/** Kotak's order socket. It tells of no trades, but of the position after each. */
export const openKotakOrders = (ground: OrderGround): OrderLines => {
  const lines = new OrderLines(ground.faults, {
    service: 'kotakorders',
    order: (account, order) => JSON.stringify({ type: 'order', data: kotakOrder(account, order) }),
    trade: (account, { order }) => {
      const position = account.positions.get(order.contract.symbol)!;
      return JSON.stringify({ type: 'position', data: kotakPosition(ground, account, position) });
    },
  });
  acceptSockets(ground.server, '/realtime', () => (socket) => {
    onRequest(socket, (text) => {
      const [, token = '', sid] = text.match(CONNECTION_REQUEST) ?? [];
      const session = ground.exchange.session('Kotak', token);
      refuseUnless(sid === kotakSessionId(token), 'Invalid sid');
      socket.send(JSON.stringify({ ak: 'ok', type: 'cn', task: 'cn', msg: 'connected' }));
      report(lines, session, socket);
    });
  });
  return lines;
};
