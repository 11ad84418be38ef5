import { optionExchange } from '../brokers/broker';
import { kambalaFill, kambalaOrder } from '../brokers/kambala';
import type { Session } from '../exchange/exchange';
import type { Order, TradingAccount } from '../exchange/tradingAccount';
import { placeOf } from '../feeds/instruments';
import { type Instrument, type Quote, sendPrices } from '../feeds/sendPrices';
import { checkFields, type Fields, isFilled, parseFields } from '../http/service';
import { acceptSockets, onRequest } from '../http/sockets';
import { Refusal, refuseUnless } from '../refusal';
import { isFill, type OrderGround, OrderLines, report } from './orderLines';

/** The socket leaves out some of what the order book says. */
const orderMessage = (account: TradingAccount, order: Order, more: object): string => {
  const lacking = { token: undefined, dname: undefined, st_intrn: undefined };
  return JSON.stringify({ t: 'om', ...kambalaOrder(account, order), ...lacking, ...more });
};

const exchangeOf = (instrument: Instrument): string =>
  'value' in instrument ? placeOf(instrument).exchange : optionExchange(instrument);

const priceMessage = ({ id, instrument, price }: Quote): string =>
  JSON.stringify({ t: 'lf', e: exchangeOf(instrument), tk: id, lp: price.toFixed(2) });

/** Kambala's one socket: after the login, orders and prices as they are asked for. Fills come inside orders. */
export const openKambalaSocket = (ground: OrderGround): OrderLines => {
  const lines = new OrderLines(ground.faults, {
    service: 'kambalaorders',
    order: (account, order, change) =>
      isFill(change) ? undefined : orderMessage(account, order, { reporttype: change }),
    trade: (account, trade) =>
      orderMessage(account, trade.order, { reporttype: 'Fill', ...kambalaFill(trade) }),
  });

  const logIn = (request: Fields): Session | undefined => {
    try {
      const session = ground.exchange.session('Kambala', String(request.accesstoken));
      const user = [session.account.clientCode];
      checkFields(request, { t: ['a'], uid: user, actid: user, source: ['API'], accesstoken: isFilled });
      return session;
    } catch (refusal) {
      if (refusal instanceof Refusal) return undefined;
      throw refusal;
    }
  };
  const instrumentsIn = (keys: string): [string, Instrument][] =>
    keys.split('#').flatMap((key) => {
      const [exchange, id = ''] = key.split('|');
      const instrument = ground.market.instrument('Kambala', id);
      return instrument && exchangeOf(instrument) === exchange ? [[id, instrument]] : [];
    });

  acceptSockets(ground.server, '/NorenWSAPI/', () => (socket) => {
    const ask = sendPrices(ground, 'kambalafeed', socket, (quotes) => quotes.map(priceMessage));
    let session: Session | undefined;
    onRequest(socket, (text) => {
      const request = parseFields(text);
      if (request.t === 'a') {
        session = logIn(request);
        socket.send(
          JSON.stringify({ t: 'ak', ...(session ? { s: 'OK' } : { s: 'NOT_OK', emsg: 'Invalid Session' }) }),
        );
        return;
      }
      refuseUnless(session, 'Not logged in');
      if (request.t === 'l') return ask(instrumentsIn(String(request.k)));
      const user = [session.account.clientCode];
      checkFields(request, { t: ['o'], actid: user, uid: user });
      report(lines, session, socket);
    });
  });
  return lines;
};
