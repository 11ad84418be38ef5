import { angelOneOrder } from '../brokers/angelOne';
import { acceptSockets, onRequest } from '../http/sockets';
import { refuseUnless } from '../refusal';
import { type OrderGround, OrderLines, report } from './orderLines';

/** AngelOne's order socket. It takes the token in a header, which no page can send. */
export const openAngelOneOrders = ({ server, exchange, faults }: OrderGround): OrderLines => {
  const lines = new OrderLines(faults, {
    service: 'angeloneorders',
    order: (account, order) =>
      JSON.stringify({
        'user-id': account.clientCode,
        'status-code': '200',
        orderData: angelOneOrder(order),
      }),
  });
  acceptSockets(server, '/smart-order-update', (_query, { headers }) => {
    const session = exchange.session('AngleOne', headers.authorization?.match(/^Bearer (.+)$/)?.[1] ?? '');
    return (socket) => {
      // The greeting looks like an order with empty fields.
      socket.send(JSON.stringify({ 'status-code': '200', orderData: { orderid: '', symboltoken: '' } }));
      report(lines, session, socket);
      onRequest(socket, (text) => {
        refuseUnless(text === 'ping', 'Unknown request');
        socket.send('pong');
      });
    };
  });
  return lines;
};
