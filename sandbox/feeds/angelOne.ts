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

const ACTION = { unsubscribe: 0, subscribe: 1 };
/** Instruments that one session may have at a time. */
const SUBSCRIPTION_LIMIT = 1000;

const requestIn = (text: string) => {
  const request = parseFields(text);
  checkFields(request, { correlationID: isFilled, action: Object.values(ACTION), params: Boolean });
  const params = request.params as Fields;
  checkFields(params, { mode: [1], tokenList: Array.isArray });
  for (const list of params.tokenList as Fields[]) {
    checkFields(list, {
      exchangeType: [1, 2, 3, 4],
      tokens: (ids) => Array.isArray(ids) && ids.every(isFilled),
    });
  }
  const tokenList = params.tokenList as { exchangeType: number; tokens: string[] }[];
  return { correlationID: request.correlationID, isEnd: request.action === ACTION.unsubscribe, tokenList };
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
      const asked = new Map<string, Quote>();
      const ask = sendPrices(ground, 'angelonefeed', socket, (quotes) => quotes.map(angelOneFrame), asked);
      onRequest(socket, (text, isBinary) => {
        refuseUnless(!isBinary, 'Requests are text frames');
        if (text === 'ping') return socket.send('pong');
        const { correlationID, isEnd, tokenList } = requestIn(text);
        const instruments = tokenList.flatMap(({ exchangeType, tokens }) =>
          tokens.flatMap((id) => listed(ground.market, 'AngleOne', id, EXCHANGE_TYPES[exchangeType])),
        );
        if (isEnd) {
          for (const [id] of instruments) asked.delete(id);
        } else if (new Set([...asked.keys(), ...instruments.map(([id]) => id)]).size > SUBSCRIPTION_LIMIT) {
          const errorMessage = 'Invalid Request. Subscription Limit Exceeded';
          socket.send(JSON.stringify({ correlationID, errorCode: 'E1002', errorMessage }));
        } else {
          // The program keeps this socket when its page is loaded again, and that page knows no price yet.
          ask(instruments, { again: true });
        }
      });
    };
  });
