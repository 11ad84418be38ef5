import { inflateSync } from 'fflate';

/**
 * The binary form in which XTS servers send prices. A packet holds frames back to back; a frame is a flag, a
 * header and one record, which may be deflated. All numbers are little-endian.
 *
 * Of a record only the instrument and its last traded price are read; the rest counts by its length alone.
 * A record that reaches past the end of its bytes ends the packet.
 */

/** Receives the prices of a packet in their order. */
type PriceSink = (instrumentId: number, price: number) => void;

const TOUCHLINE = 1501;
const MARKET_DEPTH = 1502;

const COMPRESSED = 1;
const PLAIN = 0;
const COMPRESSED_HEADER = 16;
const PLAIN_HEADER = 14;

/** The exchange segment and the instrument stand together, followed by an 8-byte time stamp. */
const ID_AFTER_SEGMENT = 2;
const INSTRUMENT_FIELDS = 14;

/** Book type and market type end every record of the older layout. */
const LEGACY_TAIL = 4;
/** Three figures that some servers add to the older touchline. */
const OPTIONAL_GROUP = 12;
const XtsTouchline = { length: 124, lastTradedPrice: 44, depthEntry: 18 };
const XtsTouchline64 = { length: 148, lastTradedPrice: 52, depthEntry: 22 };

const XtsTouchlineV4 = { length: 120, lastTradedPrice: 44, depthEntry: 18 };

/** The V4 layout sends prices as whole numbers, scaled by exchange segment. */
const XTS_SEGMENT_PRICE_DIVISORS: Record<number, number | undefined> = {
  1: 100,
  2: 100,
  3: 10_000_000,
  4: 10_000,
  11: 100,
  12: 100,
  13: 10_000,
  51: 100,
};

/** Longer than any record; a compressed one is unpacked here, so that no price costs a new buffer. */
const inflated = new Uint8Array(65_536);

/**
 * Hands every price of one packet to the sink. A price of 0 is handed on from a V4 packet, but not from the older ones.
 */
export const processXtsBinaryPacket = (
  packet: unknown,
  sink: PriceSink,
  isBinaryUpdated: boolean,
  isBinaryV4: boolean,
): void => {
  const bytes = asBytes(packet);
  if (!bytes) {
    if (isBinaryV4) console.error('Invalid binary data type:', packet);
    else console.error('Error processing binary packet:', new TypeError('The payload is not a byte buffer.'));
    return;
  }
  try {
    walkFrames(bytes, sink, isBinaryUpdated, isBinaryV4);
  } catch (error) {
    console.error('Error processing binary packet:', error);
  }
};

const asBytes = (packet: unknown): Uint8Array | undefined => {
  if (ArrayBuffer.isView(packet)) return new Uint8Array(packet.buffer, packet.byteOffset, packet.byteLength);
  return packet instanceof ArrayBuffer ? new Uint8Array(packet) : undefined;
};

const walkFrames = (
  bytes: Uint8Array,
  sink: PriceSink,
  isBinaryUpdated: boolean,
  isBinaryV4: boolean,
): void => {
  const view = viewOf(bytes);
  const end = bytes.length;
  const decode = (messageCode: number, record: DataView, offset: number, recordEnd: number) => {
    if (isBinaryV4) decodeXtsV4Record(messageCode, record, offset, recordEnd, sink);
    else decodeXtsLegacyRecord(messageCode, record, offset, recordEnd, isBinaryUpdated, sink);
  };

  let position = 0;
  while (position < end) {
    const flag = view.getInt8(position);
    const header = position + 1;
    if (flag === PLAIN) {
      const record = header + PLAIN_HEADER;
      const length = view.getUint16(record - 2, true);
      decode(view.getUint16(header, true), view, record, end);
      position = record + length;
    } else if (flag === COMPRESSED || !isBinaryV4) {
      const body = header + COMPRESSED_HEADER;
      const compressedSize = view.getUint16(body - 2, true);
      if (compressedSize === 0 || body + compressedSize > end) {
        console.error('Invalid compressedPacketSize:', compressedSize);
        return;
      }
      position = body + compressedSize;
      const record = viewOf(inflateSync(bytes.subarray(body, position), { out: inflated }));
      const size = record.byteLength;
      if (isBinaryV4) decode(record.getUint16(0, true), record, 0, size);
      else if (size > 9) decode(view.getUint16(header, true), record, 0, size);
    } else return;
  }
};

const viewOf = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);

const decodeXtsLegacyRecord = (
  messageCode: number,
  view: DataView,
  offset: number,
  end: number,
  isBinaryUpdated: boolean,
  sink: PriceSink,
): void => {
  if (messageCode !== TOUCHLINE && messageCode !== MARKET_DEPTH) return;
  const layout = isBinaryUpdated ? XtsTouchline64 : XtsTouchline;
  const instrument = offset + commonHeaderLength(view, offset);
  let touchline = instrument + INSTRUMENT_FIELDS;
  if (messageCode === MARKET_DEPTH) touchline = skipDepth(view, touchline, layout.depthEntry);

  const fixedEnd = touchline + layout.length;
  const hasOptionalGroup = end - fixedEnd >= 8;
  checkEnd(end, fixedEnd + (hasOptionalGroup ? OPTIONAL_GROUP : 0) + LEGACY_TAIL);
  const id = view.getInt32(instrument + ID_AFTER_SEGMENT, true);
  const price = view.getFloat64(touchline + layout.lastTradedPrice, true);
  if (id && price) sink(id, price);
};

const decodeXtsV4Record = (
  messageCode: number,
  view: DataView,
  offset: number,
  end: number,
  sink: PriceSink,
): void => {
  let instrument: number;
  let touchline: number;
  if (messageCode === TOUCHLINE) {
    // From version 4 on a sequence number and four more bytes stand before the instrument.
    instrument = offset + (view.getUint16(offset + 2, true) >= 4 ? 26 : 14);
    touchline = instrument + INSTRUMENT_FIELDS;
  } else if (messageCode === MARKET_DEPTH) {
    instrument = offset + commonHeaderLength(view, offset);
    touchline = skipDepth(view, instrument + INSTRUMENT_FIELDS, XtsTouchlineV4.depthEntry);
  } else return;

  checkEnd(end, touchline + XtsTouchlineV4.length);
  const divisor = XTS_SEGMENT_PRICE_DIVISORS[view.getUint16(instrument, true)] ?? 1;
  const id = view.getInt32(instrument + ID_AFTER_SEGMENT, true);
  if (id) sink(id, view.getInt32(touchline + XtsTouchlineV4.lastTradedPrice, true) / divisor);
};

/** Only version 4 has a sequence number in the header that all other records share. */
const commonHeaderLength = (view: DataView, offset: number) =>
  view.getUint16(offset + 2, true) === 4 ? 26 : 18;

/** The place after the bids and asks, each of which begins with its count. */
const skipDepth = (view: DataView, bids: number, entryLength: number): number => {
  const asks = bids + 4 + Math.max(view.getInt32(bids, true), 0) * entryLength;
  return asks + 4 + Math.max(view.getInt32(asks, true), 0) * entryLength;
};

const checkEnd = (end: number, recordEnd: number): void => {
  if (recordEnd > end) throw new RangeError('The record is longer than its bytes.');
};
