import protobuf from 'protobufjs';
import { now } from '../../src/model';
import type { Session } from '../exchange/exchange';
import type { Ground } from '../ground';
import { checkFields, type Fields, isFilled, parseFields } from '../http/service';
import { acceptSockets, onRequest } from '../http/sockets';
import { refuseUnless } from '../refusal';
import { listed } from './instruments';
import { type Quote, sendPrices } from './sendPrices';

const WIRE = { varint: 0, double: 1, block: 2 };
const field = (number: number, wire: number): number => (number << 3) | wire;

/** A `FeedResponse`, written field by field: it owes nothing to the program's schema, and holds more than that reads. */
export const upstoxFrame = (quotes: Pick<Quote, 'id' | 'price'>[]): Uint8Array => {
  const writer = protobuf.Writer.create().uint32(field(1, WIRE.varint)).int32(1);
  for (const { id, price } of quotes) {
    writer.uint32(field(2, WIRE.block)).fork().uint32(field(1, WIRE.block)).string(id);
    writer.uint32(field(2, WIRE.block)).fork().uint32(field(1, WIRE.block)).fork();
    writer.uint32(field(1, WIRE.double)).double(price).uint32(field(2, WIRE.varint)).int64(now());
    writer.uint32(field(4, WIRE.double)).double(1).ldelim().ldelim().ldelim();
  }
  return writer.uint32(field(3, WIRE.varint)).int64(now()).finish();
};

/** Upstox's market feed, at the address that its authorize call hands out for one connection. */
export const openUpstoxFeed = (ground: Pick<Ground, 'server' | 'market' | 'exchange' | 'faults'>): void => {
  const used = new WeakSet<Session>();
  acceptSockets(ground.server, '/upstox-market', (query) => {
    const session = ground.exchange.session('Upstox', query.get('code') ?? '');
    refuseUnless(!used.has(session), 'The address has been used');
    used.add(session);

    return (socket) => {
      const ask = sendPrices(ground, 'upstoxfeed', socket, (quotes) => [upstoxFrame(quotes)]);
      onRequest(socket, (text, isBinary) => {
        refuseUnless(isBinary, 'Requests are binary frames');
        const request = parseFields(text);
        checkFields(request, { guid: isFilled, method: ['sub'], data: Boolean });
        const data = request.data as Fields;
        checkFields(data, {
          mode: ['ltpc'],
          instrumentKeys: (keys) => Array.isArray(keys) && keys.every(isFilled),
        });
        ask((data.instrumentKeys as string[]).flatMap((key) => listed(ground.market, 'Upstox', key)));
      });
    };
  });
};
