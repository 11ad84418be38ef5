import type { Exchange } from '../exchange/exchange';
import type { TradingAccount } from '../exchange/tradingAccount';
import type { Ground } from '../ground';
import { checkFields, type Fields, parseFields } from '../http/service';
import { acceptSockets, onRequest } from '../http/sockets';
import type { Market } from '../market/market';
import { refuseUnless } from '../refusal';
import { listed, type Place } from './instruments';
import { type Quote, sendPrices } from './sendPrices';

const SEGMENTS: Record<string, Place | undefined> = {
  2: { exchange: 'NSE', isSpot: false },
  5: { exchange: 'BSE', isSpot: false },
};

export const greekPacket = (kind: 'index' | 'option', id: number, price: number): Buffer => {
  const [length, idAt, priceAt] = kind === 'index' ? [130, 110, 60] : [270, 244, 20];
  const packet = Buffer.alloc(length);
  packet.writeInt32LE(id, idAt);
  packet.writeInt32LE(Math.round(price * 100), priceAt);
  return packet;
};

const packetOfQuote = ({ id, instrument, price }: Quote): Buffer =>
  greekPacket('value' in instrument ? 'index' : 'option', Number(id), price);

/** A request of either of Greek's sockets, and whether it came in base64, as a dealer's must. */
export const greekSocketRequest = (text: string): { request: Fields; isWrapped: boolean } => {
  const isWrapped = !text.startsWith('{');
  const { request } = parseFields(isWrapped ? Buffer.from(text, 'base64').toString() : text);
  refuseUnless(request && typeof request === 'object', 'request is required');
  return { request: request as Fields, isWrapped };
};

const FIXED = { response_format: ['json'], request_type: ['subscribe'] };

/** The client whose session a login request names. */
export const greekSocketClient = (exchange: Exchange, request: Fields): TradingAccount => {
  checkFields(request, { ...FIXED, data: Boolean, streaming_type: ['login'] });
  const data = request.data as Fields;
  const client = exchange.find('Greek', { client_code: String(data.gscid) });
  refuseUnless(client, 'Invalid session');
  const code = client.clientCode;
  checkFields(data, {
    gscid: [code],
    gcid: [`gcid-${code}`],
    sessionId: [`session-${code}`],
    device_type: ['0'],
  });
  return client;
};

const askedFor = (market: Market, { clientCode }: TradingAccount, request: Fields) => {
  checkFields(request, {
    ...FIXED,
    data: (data) => Array.isArray((data as Fields | null)?.symbols),
    gscid: [clientCode],
    gcid: [`gcid-${clientCode}`],
    streaming_type: ['binaryIndex', 'binaryData'],
  });
  return ((request.data as Fields).symbols as Fields[]).flatMap(({ symbol, token, segment }) =>
    request.streaming_type === 'binaryIndex'
      ? listed(market, 'Greek', symbol).filter(([, instrument]) => 'value' in instrument)
      : listed(market, 'Greek', token, SEGMENTS[String(segment)] ?? null),
  );
};

/** Greek's price port: the login, then one packet for every price. */
export const openGreekFeed = (ground: Pick<Ground, 'server' | 'market' | 'exchange' | 'faults'>): void =>
  acceptSockets(ground.server, '/apollo', () => (socket) => {
    const ask = sendPrices(ground, 'greekfeed', socket, (quotes) => quotes.map(packetOfQuote));
    let client: TradingAccount | undefined;
    onRequest(socket, (text) => {
      const { request, isWrapped } = greekSocketRequest(text);
      const sender = client ?? greekSocketClient(ground.exchange, request);
      refuseUnless(isWrapped === sender.isDealer, 'Only a dealer, and every dealer, writes in base64');
      if (client) return ask(askedFor(ground.market, client, request));
      client = sender;
      const reply = JSON.stringify({
        response: { svcName: 'Login', streaming_type: 'LoginResponse', data: {} },
      });
      socket.send(isWrapped ? btoa(reply) : reply);
    });
  });
