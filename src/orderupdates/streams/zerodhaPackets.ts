const hasPrice = (length: number): boolean =>
  length === 8 || length === 28 || length === 32 || length === 44 || length === 184;

/** The lowest byte of a token names its segment. Prices are in paise, but in two currency segments they are finer. */
const divisorOf = (token: number): number => {
  const segment = token & 255;
  return segment === 3 ? 10_000_000 : segment === 6 ? 10_000 : 100;
};

/** Reads the prices of a ticker frame, whose integers are big-endian. What a cut frame lacks is left out. */
export const parseZerodhaTickPackets = (
  frame: ArrayBuffer,
  take: (token: number, price: number) => void,
): void => {
  const view = new DataView(frame);
  const size = frame.byteLength;
  let place = 2;
  for (let left = size > 2 ? view.getUint16(0) : 0; left > 0 && place + 2 <= size; left--) {
    const length = view.getUint16(place);
    const start = place + 2;
    place = start + length;
    if (place > size || !hasPrice(length)) continue;
    const token = view.getInt32(start);
    take(token, view.getInt32(start + 4) / divisorOf(token));
  }
};
