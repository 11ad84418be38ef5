import { angelOneFeedToken } from '../brokers/angelOne';
import type { Ground } from '../ground';
import { checkFields, type Fields, isFilled, parseFields } from '../http/service';
import { acceptSockets, onRequest } from '../http/sockets';
import { refuseUnless } from '../refusal';
import { listed, type Place } from './instruments';
import { type Quote, sendPrices } from './sendPrices';

const EXCHANGE_TYPES: Record<number, Place | undefined> = {
  1: { exchange: 'NSE', isSpot: true },
  2: { exchange: 'NSE', isSpot: false },
  3: { exchange: 'BSE', isSpot: true },
  4: { exchange: 'BSE', isSpot: false },
};

/** One record of 51 bytes: mode, token, and the price in paise as 64 bits. */
export const angelOneFrame = ({ id, price }: Pick<Quote, 'id' | 'price'>): Buffer => {
  const record = Buffer.alloc(51);
  record.writeInt8(1, 0);
  record.write(id, 2, 25, 'latin1');
  record.writeBigInt64LE(BigInt(Math.round(price * 100)), 43);
  return record;
};

const tokenListOf = (text: string) => {
  const request = parseFields(text);
  checkFields(request, { correlationID: isFilled, action: [1], params: Boolean });
  const params = request.params as Fields;
  checkFields(params, { mode: [1], tokenList: Array.isArray });
  for (const list of params.tokenList as Fields[]) {
    checkFields(list, {
      exchangeType: [1, 2, 3, 4],
      tokens: (ids) => Array.isArray(ids) && ids.every(isFilled),
    });
  }
  return params.tokenList as { exchangeType: number; tokens: string[] }[];
};

/** AngelOne's market feed, whose query is its login. */
export const openAngelOneFeed = (ground: Pick<Ground, 'server' | 'market' | 'exchange' | 'faults'>): void =>
  acceptSockets(ground.server, '/smart-stream', (query) => {
    const client = ground.exchange.find('AngleOne', {
      interactiveUserId: query.get('clientCode') ?? '',
      InteractiveApiKey: query.get('apiKey') ?? '',
    });
    const session = client && ground.exchange.tradingSession(client);
    refuseUnless(
      session && query.get('feedToken') === angelOneFeedToken(session.token),
      'Invalid Feed Token',
    );

    return (socket) => {
      const ask = sendPrices(ground, 'angelonefeed', socket, (quotes) => quotes.map(angelOneFrame));
      onRequest(socket, (text, isBinary) => {
        refuseUnless(!isBinary, 'Requests are text frames');
        if (text === 'ping') return socket.send('pong');
        for (const { exchangeType, tokens } of tokenListOf(text)) {
          const place = EXCHANGE_TYPES[exchangeType];
          // The program keeps this socket when its page is loaded again, and that page knows no price yet.
          ask(
            tokens.flatMap((id) => listed(ground.market, 'AngleOne', id, place)),
            { again: true },
          );
        }
      });
    };
  });
