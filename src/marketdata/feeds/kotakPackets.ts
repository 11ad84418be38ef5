import { type InstrumentId, KotakInstrumentIds, VIXInstrumentIDs } from '../../model';

export const EXCHANGE_NAME_TO_ID: Record<string, number | undefined> = {
  none: 0,
  nse_cm: 1,
  nse_fo: 2,
  cde_fo: 3,
  nse_com: 4,
  bse_cm: 5,
  bse_fo: 6,
  bse_cd: 7,
  bse_co: 8,
  mcx_fo: 9,
  ncd_co: 10,
};

/** By exchange id: what a packet's price is divided by, unless the login's reply says otherwise. */
export const DEFAULT_DIVIDERS = [
  100, 100, 100, 10_000_000, 10_000, 100, 100, 10_000_000, 10_000, 100, 1,
] as const;

/** Offsets within a packet, whose numbers are little-endian. Every packet begins with its own length. */
const HEAD = { length: 9, type: 2, exchange: 4, mode: 5, token: 9 };
const INDEX = { type: 7207, length: 87, value: 29, name: 66, nameLength: 21 };
const SCRIP_TYPE = 7208;
const SHORT_SCRIP = { length: 54, price: 21 };
const LONG_SCRIP = { length: 144, price: 69 };

type OnPrice = (id: InstrumentId, price: number) => void;

/** Hands on the prices of a frame, in rupees. An impossible length ends the reading, but the prices before it count. */
export const parseKotakFrame = (frame: ArrayBuffer, dividers: readonly number[], onPrice: OnPrice): void => {
  const view = new DataView(frame);
  const end = frame.byteLength;
  for (let start = 0, length = 0; start + 2 <= end; start += length) {
    length = view.getUint16(start, true);
    if (length < HEAD.length || start + length > end) return;
    const type = view.getUint16(start + HEAD.type, true);
    const divider = dividers[view.getInt8(start + HEAD.exchange)] || 100;
    if (type === SCRIP_TYPE) parseScrip(view, start, length, divider, onPrice);
    else if (type === INDEX.type && length >= INDEX.length) parseIndex(view, start, divider, onPrice);
  }
};

const parseScrip = (view: DataView, start: number, length: number, divider: number, onPrice: OnPrice) => {
  const mode = view.getUint8(start + HEAD.mode);
  const layout = mode === 1 ? SHORT_SCRIP : mode === 2 || mode === 4 || mode === 8 ? LONG_SCRIP : undefined;
  if (!layout || length < layout.length) return;
  const token = view.getUint32(start + HEAD.token, true);
  const price = view.getUint32(start + layout.price, true) / divider;
  if (token && price) onPrice(token, price);
};

/** An index is quoted under its id in the program's table, under its name and under its token. */
const parseIndex = (view: DataView, start: number, divider: number, onPrice: OnPrice) => {
  const value = view.getInt32(start + INDEX.value, true) / divider;
  if (!value) return;
  const token = view.getUint32(start + HEAD.token, true);
  const name = decodeNullTerminatedString(view, start + INDEX.name, INDEX.nameLength);
  for (const id of new Set([listedIndex(token, name.toUpperCase()), name, token])) if (id) onPrice(id, value);
};

const listedIndex = (token: number, name: string): InstrumentId | undefined =>
  Object.values(KotakInstrumentIds).find((id) => Number(id) === token || String(id).toUpperCase() === name) ??
  (name.includes('VIX') ? VIXInstrumentIDs.Kotak : undefined);

const utf8 = new TextDecoder();

const decodeNullTerminatedString = (view: DataView, offset: number, length: number): string => {
  const bytes = new Uint8Array(view.buffer, offset, length);
  const end = bytes.indexOf(0);
  return utf8.decode(end < 0 ? bytes : bytes.subarray(0, end)).trim();
};
