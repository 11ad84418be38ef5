import { zerodhaOrder, zerodhaSession } from '../brokers/zerodha';
import { type Quote, sendPrices } from '../feeds/sendPrices';
import { parseFields } from '../http/service';
import { acceptSockets, onRequest } from '../http/sockets';
import { refuseUnless } from '../refusal';
import { type OrderGround, OrderLines, report } from './orderLines';

const PACKET_LENGTH = 8;

/** A frame of the mode "ltp": the number of packets, then each with its length, token and price in paise. */
export const zerodhaFrame = (quotes: Pick<Quote, 'id' | 'price'>[]): Buffer => {
  const frame = Buffer.alloc(2 + quotes.length * (2 + PACKET_LENGTH));
  let place = frame.writeUInt16BE(quotes.length);
  for (const { id, price } of quotes) {
    place = frame.writeUInt16BE(PACKET_LENGTH, place);
    place = frame.writeInt32BE(Number(id), place);
    place = frame.writeInt32BE(Math.round(price * 100), place);
  }
  return frame;
};

const tokensIn = (list: unknown): number[] => {
  refuseUnless(Array.isArray(list) && list.every(Number.isInteger), 'Instrument tokens are numbers');
  return list;
};

/** Zerodha's ticker: the account's orders as text, and as binary the prices of what is subscribed and has a mode. */
export const openZerodhaTicker = (ground: OrderGround): OrderLines => {
  const lines = new OrderLines(ground.faults, {
    service: 'zerodhaorders',
    order: (account, order) => JSON.stringify({ type: 'order', data: zerodhaOrder(account, order) }),
  });
  acceptSockets(ground.server, '/kite-ticker', (query) => {
    const session = zerodhaSession(ground, `token ${query.get('api_key')}:${query.get('access_token')}`);
    return (socket) => {
      report(lines, session, socket);
      const ask = sendPrices(ground, 'zerodhafeed', socket, (quotes) => [zerodhaFrame(quotes)]);
      const subscribed = new Set<number>();
      onRequest(socket, (text) => {
        const { a, v } = parseFields(text);
        if (a === 'subscribe') {
          for (const token of tokensIn(v)) subscribed.add(token);
          return;
        }
        refuseUnless(a === 'mode' && Array.isArray(v) && v[0] === 'ltp', 'Unknown request');
        ask(
          tokensIn(v[1]).flatMap((token) => {
            const instrument = subscribed.has(token) && ground.market.instrument('Zerodha', token);
            return instrument ? [[String(token), instrument]] : [];
          }),
        );
      });
    };
  });
  return lines;
};
