import { greekOrder } from '../brokers/greek';
import type { Order, TradingAccount } from '../exchange/tradingAccount';
import { greekSocketClient, greekSocketRequest } from '../feeds/greek';
import { checkFields, type Fields } from '../http/service';
import { acceptSockets, onRequest } from '../http/sockets';
import { refuseUnless } from '../refusal';
import { type OrderGround, OrderLines, report } from './orderLines';

/** The order book has other words for these endings. */
const endings: Partial<Record<Order['status'], string>> = {
  filled: 'Executed',
  cancelled: 'Cancel',
  rejected: 'Reject',
};

const orderFields = (account: TradingAccount, order: Order) => {
  const row = greekOrder(account, order);
  return {
    ...row,
    order_status: endings[order.status] ?? row.order_status,
    pending_qty: order.quantity - order.filledQuantity,
  };
};

const frameOf = ({ isDealer }: TradingAccount, streaming_type: string, data: object): string => {
  const text = JSON.stringify({ response: { svcName: 'order', streaming_type, data } });
  return isDealer ? Buffer.from(text).toString('base64') : text;
};

const checkHeartbeat = ({ clientCode }: TradingAccount, { data, ...envelope }: Fields): void => {
  checkFields(envelope, {
    response_format: ['json'],
    request_type: ['subscribe'],
    streaming_type: ['HeartBeat'],
  });
  checkFields({ ...(data as Fields) }, { gcid: ['REST'], sessionId: [`session-${clientCode}`] });
};

/** Greek's order socket, on a port of its own. Dealers write and read base64. */
export const openGreekOrders = ({ server, exchange, faults }: OrderGround): OrderLines => {
  const lines = new OrderLines(faults, {
    service: 'greekorders',
    order: (account, order) => frameOf(account, 'OrderResponse', orderFields(account, order)),
    trade: (account, trade) => {
      const row = orderFields(account, trade.order);
      const own = { gtoken: row.token, side: String(row.side), optionType: trade.order.contract.type };
      const fill = { tradeid: trade.id, traded_qty: trade.quantity, traded_price: trade.price };
      return frameOf(account, 'TradeResponse', { ...row, ...own, ...fill });
    },
  });
  acceptSockets(server, '/iris', () => (socket) => {
    let client: TradingAccount | undefined;
    onRequest(socket, (text) => {
      const { request, isWrapped } = greekSocketRequest(text);
      const sender = client ?? greekSocketClient(exchange, request);
      refuseUnless(isWrapped === sender.isDealer, 'Only a dealer, and every dealer, writes in base64');
      if (client) return checkHeartbeat(client, request);
      client = sender;
      report(lines, exchange.openSession(client), socket);
    });
  });
  return lines;
};
