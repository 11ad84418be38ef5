/** Layout of one price record; a frame holds one or more of them. */
const RECORD_LENGTH = 47;
const TOKEN = { start: 2, end: 27 };
const PRICE = 43;
/** A record of mode 1 is followed by another, a record of mode 2 is the last of its frame. */
const MODE = { more: 1, last: 2 };

const ascii = new TextDecoder('latin1');

/** Hands on the instrument token and the last price, in rupees, of every record of an AngelOne frame. */
export const parseAngelOneLtpPackets = (
  bytes: Uint8Array,
  onPrice: (token: number, price: number) => void,
): void => {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  for (let start = 0; start + RECORD_LENGTH <= bytes.byteLength; start += RECORD_LENGTH) {
    const mode = view.getInt8(start);
    if (mode !== MODE.more && mode !== MODE.last) return;

    const token = Number(readText(bytes.subarray(start + TOKEN.start, start + TOKEN.end)));
    const price = view.getInt32(start + PRICE, true) / 100;
    if (token && price > 0) onPrice(token, price);

    if (mode === MODE.last) return;
  }
};

const readText = (bytes: Uint8Array) => {
  const end = bytes.indexOf(0);
  return ascii.decode(end < 0 ? bytes : bytes.subarray(0, end));
};
