/** Packets have no mark of their kind. Only their exact length tells it. */
const PACKET_SIZE = { INDEX: 130, MBP: 270, OI: 58 };

/** Offsets of `lIndexCode` and `lIndexValue`, and of `lToken` and `lLastTradedPrice`; little-endian, in paise. */
const INDEX = { id: 110, price: 60 };
const MBP = { id: 244, price: 20 };

/** The id and the price, in rupees, of an index or option packet. */
export const decodeBinaryPacket = (packet: ArrayBuffer): [id: number, price: number] | undefined => {
  const size = packet.byteLength;
  const layout = size === PACKET_SIZE.MBP ? MBP : size === PACKET_SIZE.INDEX ? INDEX : undefined;
  if (!layout) {
    if (size !== PACKET_SIZE.OI) console.warn(`decodeBinaryPacket: unknown packet size ${size}`);
    return undefined;
  }
  const view = new DataView(packet);
  return [view.getInt32(layout.id, true), view.getInt32(layout.price, true) / 100];
};
