import { packXtsPacket, type XtsLayout } from '../sandbox/feeds/xtsPackets';
import { processXtsBinaryPacket } from '../src/marketdata/xts/packets';

const INSTRUMENTS = 5_000;
const ROUNDS = 400;

/** Where a touchline record of message version 4 keeps what is read of it, counted from its frame. */
const places = { code: 1, length: 13, version: 15 + 2, id: 15 + 28 };

/** Time to decode the packets of a whole market, over that of a bare loop over the same fields. Aim: 1.5. */
export const decoding = (layout: XtsLayout = 'legacy'): number => {
  const packet = packXtsPacket(
    layout,
    Array.from({ length: INSTRUMENTS }, (_, place) => ({
      segment: 2,
      id: 40_001 + place,
      price: 100 + place / 20,
    })),
  );
  const price = 15 + 40 + (layout === 'legacy64' ? 52 : 44);
  let sum = 0;
  const decode = () =>
    processXtsBinaryPacket(
      packet,
      (id, price) => {
        sum += id + price;
      },
      layout === 'legacy64',
      layout === 'v4',
    );
  const bare = () => {
    const view = new DataView(packet.buffer, packet.byteOffset, packet.byteLength);
    for (let frame = 0; frame < packet.length; frame += 15 + view.getUint16(frame + places.length, true)) {
      if (view.getInt8(frame) !== 0 || view.getUint16(frame + places.code, true) !== 1501) continue;
      if (view.getUint16(frame + places.version, true) !== 4) continue;
      const id = view.getInt32(frame + places.id, true);
      sum +=
        layout === 'v4'
          ? view.getInt32(frame + price, true) / 100 + id
          : view.getFloat64(frame + price, true) + id;
    }
  };
  return ratio(decode, bare);
};

/** Both in turns, so that nothing else on the machine decides. */
const ratio = (ours: () => void, bare: () => void): number => {
  const times = { ours: 0, bare: 0 };
  for (let round = -ROUNDS / 4; round < ROUNDS; round++) {
    const both = [
      ['ours', ours],
      ['bare', bare],
    ] as const;
    for (const [name, run] of round % 2 ? both : both.toReversed()) {
      const start = performance.now();
      run();
      if (round >= 0) times[name] += performance.now() - start;
    }
  }
  return times.ours / times.bare;
};
