import { multiTradeOrder, multiTradeTrade } from '../brokers/multiTrade';
import type { Order, TradingAccount } from '../exchange/tradingAccount';
import { checkFields, isFilled, parseFields } from '../http/service';
import { acceptSockets, onRequest } from '../http/sockets';
import { refuseUnless } from '../refusal';
import { frameOf, isFill, type OrderGround, OrderLines, report } from './orderLines';

const orderMessage = (account: TradingAccount, order: Order) => ({
  Message: 'Order',
  data: multiTradeOrder(account, order),
});

/** MultiTrade's order socket, at the address of its trading service. A trade shares a frame with its order. */
export const openMultiTradeOrders = ({ server, exchange, faults }: OrderGround): OrderLines => {
  const lines = new OrderLines(faults, {
    service: 'multitradeorders',
    order: (account, order, change) => (isFill(change) ? undefined : frameOf(orderMessage(account, order))),
    trade: (account, trade) =>
      frameOf(orderMessage(account, trade.order), { Message: 'Trade', data: multiTradeTrade(trade) }),
  });
  acceptSockets(server, '/multitrade', () => (socket) => {
    onRequest(socket, (text) => {
      const login = parseFields(text);
      checkFields(login, { Message: ['Login'], API_KEY: isFilled, REQUEST_TOKEN: isFilled });
      const session = exchange.session('multitrade', String(login.REQUEST_TOKEN));
      refuseUnless(session.account.credentials.InteractiveApiKey === login.API_KEY, 'Invalid API key');
      report(lines, session, socket);
    });
  });
  return lines;
};
