import { angelOneFrame } from '../sandbox/feeds/angelOne';
import { greekPacket } from '../sandbox/feeds/greek';
import { kotakScripPacket } from '../sandbox/feeds/kotak';
import { upstoxFrame } from '../sandbox/feeds/upstox';
import { zerodhaFrame } from '../sandbox/orderStreams/zerodha';
import { parseAngelOneLtpPackets } from '../src/marketdata/feeds/angelOnePackets';
import { decodeBinaryPacket } from '../src/marketdata/feeds/greekPackets';
import { DEFAULT_DIVIDERS, parseKotakFrame } from '../src/marketdata/feeds/kotakPackets';
import { compileFeedResponse, createUpstoxDecoder } from '../src/marketdata/feeds/upstoxFrames';
import { parseZerodhaTickPackets } from '../src/orderupdates/streams/zerodhaPackets';
import type { Figure } from './testing/figure';
import { ratio } from './testing/ratio';

const ids = Array.from({ length: 2_000 }, (_, place) => 40_001 + place);
const bufferOf = (bytes: Uint8Array) => new Uint8Array(bytes).buffer;

/** Takes all that is read, so that no loop can be optimised away. */
const total = { sum: 0 };
const take = (id: number | string, price: number) => {
  total.sum += (id as number) + price;
};

export const decoders = async (): Promise<Figure[]> => {
  const ratios = {
    "Upstox frames: decoding, over the library's bare decode": upstox(),
    'Kotak packets: decoding, over a bare loop': kotak(),
    'AngelOne records: decoding, over a bare loop': angelOne(),
    'Greek packets: decoding, over a bare loop': greek(),
    'Zerodha packets: decoding, over a bare loop': zerodha(),
  };
  if (!(total.sum > 0)) throw new Error('The prices were not read.');
  return Object.entries(ratios).map(([name, value]) => ({ name, value, unit: 'x', atMost: 1.5 }));
};

const upstox = (): number => {
  const frame = new Uint8Array(
    upstoxFrame(ids.slice(0, 400).map((id) => ({ id: `NSE_FO|${id}`, price: 100 }))),
  );
  const decode = createUpstoxDecoder();
  const type = compileFeedResponse();
  return ratio(
    () => decode(frame),
    () => type.decode(frame),
  );
};

const kotak = (): number => {
  const frame = bufferOf(Buffer.concat(ids.map((id) => kotakScripPacket(2, id, 10_000))));
  const dividers = [...DEFAULT_DIVIDERS];
  const size = frame.byteLength;
  const bare = () => {
    const view = new DataView(frame);
    for (let start = 0; start < size; start += view.getUint16(start, true)) {
      if (view.getUint16(start + 2, true) !== 7208 || view.getUint8(start + 5) !== 1) continue;
      const divider = dividers[view.getInt8(start + 4)]!;
      total.sum += view.getUint32(start + 9, true) + view.getUint32(start + 21, true) / divider;
    }
  };
  return ratio(() => parseKotakFrame(frame, dividers, take), bare);
};

const angelOne = (): number => {
  const frames = ids.map((id) => angelOneFrame({ id: String(id), price: 100 }));
  // The bench's loader makes every use of an import a call of its own.
  const parse = parseAngelOneLtpPackets;
  const decode = () => {
    for (const frame of frames) parse(frame, take);
  };
  const bare = () => {
    for (const frame of frames) {
      if (frame[0] !== 1) continue;
      let token = 0;
      for (let place = 2; frame[place]; place++) token = token * 10 + frame[place]! - 48;
      total.sum += token + frame.readInt32LE(43) / 100;
    }
  };
  return ratio(decode, bare);
};

const greek = (): number => {
  const packets = ids.map((id) => bufferOf(greekPacket('option', id, 100)));
  const decode = () => {
    for (const packet of packets) {
      const price = decodeBinaryPacket(packet)!;
      take(price[0], price[1]);
    }
  };
  const bare = () => {
    for (const packet of packets) {
      if (packet.byteLength !== 270) continue;
      const view = new DataView(packet);
      total.sum += view.getInt32(244, true) + view.getInt32(20, true) / 100;
    }
  };
  return ratio(decode, bare);
};

const zerodha = (): number => {
  const frame = bufferOf(zerodhaFrame(ids.map((id) => ({ id: String(id * 256 + 2), price: 100 }))));
  const size = frame.byteLength;
  const bare = () => {
    const view = new DataView(frame);
    for (let start = 2; start < size; start += 2 + view.getUint16(start)) {
      total.sum += view.getInt32(start + 2) + view.getInt32(start + 6) / 100;
    }
  };
  return ratio(() => parseZerodhaTickPackets(frame, take), bare);
};
