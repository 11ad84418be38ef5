import { beforeEach, expect, test, vi } from 'vitest';
import {
  packXtsPacket,
  packXtsRecord,
  type XtsLayout,
  type XtsRecord,
} from '../../../sandbox/feeds/xtsPackets';
import { processXtsBinaryPacket } from './packets';

const console = vi.spyOn(globalThis.console, 'error').mockImplementation(() => {});
beforeEach(() => void console.mockClear());

const FLAGS: Record<XtsLayout, [isBinaryUpdated: boolean, isBinaryV4: boolean]> = {
  legacy: [false, false],
  legacy64: [true, false],
  v4: [false, true],
};

const pricesOf = (layout: XtsLayout, packet: unknown): [id: number, price: number][] => {
  const prices: [number, number][] = [];
  const [isBinaryUpdated, isBinaryV4] = FLAGS[layout];
  processXtsBinaryPacket(packet, (id, price) => void prices.push([id, price]), isBinaryUpdated, isBinaryV4);
  return prices;
};

const layouts = Object.keys(FLAGS) as XtsLayout[];
const nifty: XtsRecord = { segment: 1, id: 26000, price: 24500.35 };
const call: XtsRecord = { segment: 2, id: 40001, price: 130.4 };
const put: XtsRecord = { segment: 2, id: 40002, price: 104.1 };

test.each(
  layouts.flatMap((layout) =>
    [1501, 1502].flatMap((code) => [3, 4, 5].map((version) => ({ layout, code, version }))),
  ),
)('reads $code of version $version in the layout $layout', ({ layout, code, version }) => {
  const records = [nifty, { ...call, compressed: true }, put].map((record) => ({ ...record, code, version }));
  expect(pricesOf(layout, packXtsPacket(layout, records))).toEqual([
    [26000, 24500.35],
    [40001, 130.4],
    [40002, 104.1],
  ]);
  expect(console).not.toHaveBeenCalled();
});

test.each([
  { segment: 2, price: 8.75 },
  { segment: 4, price: 0.0875 },
  { segment: 3, price: 0.0000875 },
  { segment: 5, price: 875 },
])('a V4 price is a whole number scaled by segment $segment', ({ segment, price }) => {
  const packet = packXtsPacket('v4', [{ ...call, segment }]);
  packet.writeInt32LE(875, 15 + 84);
  expect(pricesOf('v4', packet)).toEqual([[40001, price]]);
});

test('an older record without the three later figures is whole', () => {
  const record = packXtsRecord('legacy', call);
  const short = Buffer.concat([record.subarray(0, -16), record.subarray(-4)]);
  const header = packXtsPacket('legacy', [call]).subarray(0, 15);
  header.writeUInt16LE(short.length, 13);
  expect(pricesOf('legacy', Buffer.concat([header, short]))).toEqual([[40001, 130.4]]);
});

test('only a V4 packet carries a price of 0, and no packet an instrument without id', () => {
  const records = [{ ...call, price: 0 }, { ...put, id: 0 }, put];
  expect(pricesOf('v4', packXtsPacket('v4', records))).toEqual([
    [40001, 0],
    [40002, 104.1],
  ]);
  expect(pricesOf('legacy', packXtsPacket('legacy', records))).toEqual([[40002, 104.1]]);
});

test.each(layouts)('skips records of other kinds and goes on (%s)', (layout) => {
  const packet = packXtsPacket(layout, [{ ...nifty, code: 1505 }, call]);
  expect(pricesOf(layout, packet)).toEqual([[40001, 130.4]]);
});

test('an unknown flag ends a V4 packet silently and means compressed in the older layout', () => {
  const packet = (layout: XtsLayout) => {
    const second = packXtsPacket(layout, [{ ...put, compressed: true }]);
    second.writeInt8(2, 0);
    return Buffer.concat([packXtsPacket(layout, [call]), second]);
  };
  expect(pricesOf('v4', packet('v4'))).toEqual([[40001, 130.4]]);
  expect(pricesOf('legacy', packet('legacy'))).toEqual([
    [40001, 130.4],
    [40002, 104.1],
  ]);
  expect(console).not.toHaveBeenCalled();
});

test.each(layouts)('keeps what came before a frame that is cut or garbage (%s)', (layout) => {
  const first = packXtsPacket(layout, [call]);
  const second = packXtsPacket(layout, [{ ...put, code: 1502 }]);
  const compressed = packXtsPacket(layout, [{ ...put, compressed: true }]);
  const tooMuchDepth = Buffer.from(second);
  tooMuchDepth.writeInt32LE(2_000_000_000, 15 + 40);
  const garbage = Buffer.from(compressed).fill(0xff, 17);

  for (const [broken, message] of [
    [second.subarray(0, 9), 'Error processing binary packet:'],
    [second.subarray(0, -1), 'Error processing binary packet:'],
    [tooMuchDepth, 'Error processing binary packet:'],
    [garbage, 'Error processing binary packet:'],
    [compressed.subarray(0, -1), 'Invalid compressedPacketSize:'],
  ] as const) {
    console.mockClear();
    expect(pricesOf(layout, Buffer.concat([first, broken]))).toEqual([[40001, 130.4]]);
    expect(console).toHaveBeenCalledExactlyOnceWith(message, expect.anything());
  }
});

test('says so when the payload is no bytes at all', () => {
  expect(pricesOf('v4', 'text')).toEqual([]);
  expect(console).toHaveBeenLastCalledWith('Invalid binary data type:', 'text');
  expect(pricesOf('legacy', 'text')).toEqual([]);
  expect(console).toHaveBeenLastCalledWith('Error processing binary packet:', expect.any(Error));
});
