/** Layout of one price record; a frame holds one or more of them. */
const RECORD_LENGTH = 47;
const TOKEN = { start: 2, end: 27 };
const PRICE = 43;
/** A record of mode 1 may be followed by another, a record of mode 2 is the last of its frame. */
const MODE = { more: 1, last: 2 };
const DIGIT_ZERO = 48;

/** Hands on the instrument token and the last price, in rupees, of every record of an AngelOne frame. */
export const parseAngelOneLtpPackets = (
  bytes: Uint8Array,
  onPrice: (token: number, price: number) => void,
): void => {
  for (let start = 0; start + RECORD_LENGTH <= bytes.length; start += RECORD_LENGTH) {
    const mode = bytes[start];
    if (mode !== MODE.more && mode !== MODE.last) return;

    const token = readToken(bytes, start);
    const price = readInt32(bytes, start + PRICE) / 100;
    if (token && price > 0) onPrice(token, price);

    if (mode === MODE.last) return;
  }
};

/** Little-endian. A `DataView` for every frame would cost several times as much as the reading. */
const readInt32 = (bytes: Uint8Array, place: number): number =>
  bytes[place]! | (bytes[place + 1]! << 8) | (bytes[place + 2]! << 16) | (bytes[place + 3]! << 24);

/** The digits up to the first zero byte, as a number; 0 when anything else stands there. */
const readToken = (bytes: Uint8Array, record: number): number => {
  let token = 0;
  for (let place = record + TOKEN.start; place < record + TOKEN.end && bytes[place]; place++) {
    const digit = bytes[place]! - DIGIT_ZERO;
    if (digit < 0 || digit > 9) return 0;
    token = token * 10 + digit;
  }
  return token;
};
