import { MultiTradeInstrumentIDs } from '../../src/model';
import { kotakSessionId } from '../brokers/kotak';
import type { Exchange } from '../exchange/exchange';
import type { Ground } from '../ground';
import { checkFields, type Fields, isFilled, isText, parseFields } from '../http/service';
import { acceptSockets, onRequest } from '../http/sockets';
import { refuseUnless } from '../refusal';
import { listed, type Place, placeOf } from './instruments';
import { type Quote, sendPrices } from './sendPrices';

/** The options of the BSE have a divider of their own here, so that a client must read the login's reply. */
const SEGMENTS: Record<string, Place & { id: number; divider: number }> = {
  nse_cm: { exchange: 'NSE', isSpot: true, id: 1, divider: 100 },
  nse_fo: { exchange: 'NSE', isSpot: false, id: 2, divider: 100 },
  bse_cm: { exchange: 'BSE', isSpot: true, id: 5, divider: 100 },
  bse_fo: { exchange: 'BSE', isSpot: false, id: 6, divider: 1000 },
};

/** Indices go by name, all else by token. */
const isIndex = (id: string): boolean => Number.isNaN(Number(id));

const packetOf = (type: number, length: number, exchange: number, token: number): Buffer => {
  const packet = Buffer.alloc(length);
  packet.writeUInt16LE(length, 0);
  packet.writeUInt16LE(type, 2);
  packet.writeInt8(exchange, 4);
  packet.writeUInt32LE(token, 9);
  return packet;
};

/** `price` is the price times the divider. */
export const kotakScripPacket = (exchange: number, token: number, price: number, mode = 1): Buffer => {
  const packet = packetOf(7208, mode === 1 ? 54 : 144, exchange, token);
  packet.writeUInt8(mode, 5);
  packet.writeUInt32LE(price, mode === 1 ? 21 : 69);
  return packet;
};

export const kotakIndexPacket = (exchange: number, token: number, value: number, name: string): Buffer => {
  const packet = packetOf(7207, 87, exchange, token);
  packet.writeInt32LE(value, 29);
  packet.write(name, 66, 21);
  return packet;
};

const packetOfQuote = ({ id, instrument, price }: Quote): Buffer => {
  const { exchange, isSpot } = placeOf(instrument);
  const segment = SEGMENTS[`${exchange.toLowerCase()}_${isSpot ? 'cm' : 'fo'}`]!;
  const scaled = Math.round(price * segment.divider);
  return 'value' in instrument && isIndex(id)
    ? kotakIndexPacket(segment.id, MultiTradeInstrumentIDs[instrument.name] ?? 0, scaled, id.toUpperCase())
    : kotakScripPacket(segment.id, Number(id), scaled);
};

const isLoggedIn = (exchange: Exchange, login: Fields): boolean => {
  checkFields(login, {
    user: isText,
    auth: isFilled,
    format: ['native_batch'],
    source: ['NEOTRADEAPI'],
    sdk_version: [1.1],
    sdk_date: isFilled,
  });
  const client = exchange.find('Kotak', { client_code: String(login.user) });
  const token = client && exchange.tradingSession(client)?.token;
  return Boolean(token) && [token, kotakSessionId(token ?? '')].includes(String(login.auth));
};

/** Kotak's market feed. A refused login is answered, and the socket stays open. */
export const openKotakFeed = (ground: Pick<Ground, 'server' | 'market' | 'exchange' | 'faults'>): void =>
  acceptSockets(ground.server, '/apifeed', () => (socket) => {
    const ask = sendPrices(ground, 'kotakfeed', socket, (quotes) => [
      Buffer.concat(quotes.map(packetOfQuote)),
    ]);
    let isKnown = false;

    const logIn = (login: Fields) => {
      isKnown = isLoggedIn(ground.exchange, login);
      const exchanges = Object.fromEntries(
        Object.entries(SEGMENTS).map(([name, { divider }]) => [name.toUpperCase(), { divider }]),
      );
      const reply = isKnown
        ? { message_code: 1117, exchanges }
        : { message_code: 1120, message: 'Invalid session' };
      socket.send(JSON.stringify(reply));
    };
    const subscribe = (request: Fields) => {
      refuseUnless(isKnown, 'Not logged in');
      checkFields(request, {
        event: ['subscribeIndices', 'subscribeScrips'],
        inputtoken: isFilled,
        ack_symbol: [true],
      });
      const items = String(request.inputtoken).split(',');
      refuseUnless(items.length <= 100, 'Too many items');
      ask(
        items.flatMap((item) => {
          const [segment = '', id = ''] = item.split('|');
          if (isIndex(id) !== (request.event === 'subscribeIndices')) return [];
          return listed(ground.market, 'Kotak', id, SEGMENTS[segment] ?? null);
        }),
      );
    };
    onRequest(socket, (text, isBinary) => {
      refuseUnless(!isBinary, 'Requests are text frames');
      const request = parseFields(text);
      if ('auth' in request) logIn(request);
      else subscribe(request);
    });
  });
