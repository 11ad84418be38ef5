import type { Ground } from '../ground';
import { parseFields } from '../http/service';
import { acceptSockets, onRequest } from '../http/sockets';
import { listed, type Place } from './instruments';
import { type Quote, sendPrices } from './sendPrices';

const EXCHANGES: Record<string, Place | undefined> = {
  NSECM: { exchange: 'NSE', isSpot: true },
  NSEFO: { exchange: 'NSE', isSpot: false },
  BSECM: { exchange: 'BSE', isSpot: true },
  BSEFO: { exchange: 'BSE', isSpot: false },
};

const textOf = ({ id, price }: Quote): string =>
  `${JSON.stringify({ Message: 'Broadcast', SECID: id, LTP: price.toFixed(2) })}\n\n`;

/** MultiTrade's broadcast of prices: one request per instrument, then every price that moves. */
export const openBroadcast = (ground: Pick<Ground, 'server' | 'market' | 'faults'>): void =>
  acceptSockets(ground.server, '/broadcast', () => (socket) => {
    const ask = sendPrices(ground, 'broadcast', socket, (quotes) => [quotes.map(textOf).join('')]);
    onRequest(socket, (text) => {
      const { Message, EXC, SECID } = parseFields(text);
      if (Message === 'Broadcast')
        ask(listed(ground.market, 'multitrade', SECID, EXCHANGES[String(EXC)] ?? null));
    });
  });
