import { deflateRawSync } from 'node:zlib';

/** The forms in which an XTS server packs prices, by the flags of the account that reads them. */
export type XtsLayout = 'legacy' | 'legacy64' | 'v4';

export interface XtsRecord {
  segment: number;
  id: number;
  /** Rupees. */
  price: number;
  /** 1501 is a touchline, 1502 carries five levels of depth as well. */
  code?: number;
  /** Message version; it decides which header fields there are. */
  version?: number;
  compressed?: boolean;
}

/** Units in which the V4 layout counts money, by exchange segment. */
const unitsPerRupee = (segment: number): number => {
  if (segment === 3) return 10_000_000;
  if (segment === 4 || segment === 13) return 10_000;
  return [1, 2, 11, 12, 51].includes(segment) ? 100 : 1;
};

const DEPTH_LEVELS = 5;

/** Writes one field after the other, as the servers lay them out. */
class Writer {
  #bytes = Buffer.alloc(1024);
  #end = 0;

  i8 = (value: number) => this.#put(1, () => this.#bytes.writeInt8(value, this.#end));
  i16 = (value: number) => this.#put(2, () => this.#bytes.writeInt16LE(value, this.#end));
  u16 = (value: number) => this.#put(2, () => this.#bytes.writeUInt16LE(value, this.#end));
  i32 = (value: number) => this.#put(4, () => this.#bytes.writeInt32LE(value, this.#end));
  u32 = (value: number) => this.#put(4, () => this.#bytes.writeUInt32LE(value, this.#end));
  i64 = (value: number) => this.#put(8, () => this.#bytes.writeBigInt64LE(BigInt(value), this.#end));
  f64 = (value: number) => this.#put(8, () => this.#bytes.writeDoubleLE(value, this.#end));
  done = () => this.#bytes.subarray(0, this.#end);

  #put(width: number, write: () => void): this {
    write();
    this.#end += width;
    return this;
  }
}

/** One packet of as many frames as there are records. */
export const packXtsPacket = (layout: XtsLayout, records: XtsRecord[]): Buffer =>
  Buffer.concat(records.flatMap((record) => frameOf(record, packXtsRecord(layout, record))));

const frameOf = ({ code = 1501, compressed = false }: XtsRecord, body: Buffer): Buffer[] => {
  const header = new Writer()
    .i8(compressed ? 1 : 0)
    .u16(code)
    .i16(0)
    .i32(0)
    .i16(0)
    .i16(0);
  if (!compressed) return [header.u16(body.length).done(), body];
  const deflated = deflateRawSync(body);
  return [header.u16(body.length).u16(deflated.length).done(), deflated];
};

export const packXtsRecord = (layout: XtsLayout, record: XtsRecord): Buffer => {
  const { code = 1501, version = 4 } = record;
  const to = new Writer().u16(code).u16(version).u16(1).i64(7);
  if (layout === 'v4' && code === 1501) {
    if (version >= 4) to.i64(99).i32(0);
  } else {
    if (version === 4) to.i64(99);
    to.i32(0);
  }
  to.u16(record.segment).i32(record.id).i64(1_470_000_000);

  const level = depthLevel(layout, record);
  if (code === 1502) {
    for (const _side of ['bids', 'asks']) {
      to.i32(DEPTH_LEVELS);
      for (let place = 0; place < DEPTH_LEVELS; place++) level(to);
    }
  }
  level(to);
  level(to);
  return (layout === 'v4' ? touchlineV4 : touchline(layout))(to, record).done();
};

const depthLevel =
  (layout: XtsLayout, { price, segment }: XtsRecord) =>
  (to: Writer): Writer => {
    if (layout === 'legacy') return to.i32(65).f64(price).i32(3).u16(0);
    if (layout === 'legacy64') return to.i64(65).f64(price).u32(3).u16(0);
    return to
      .i64(65)
      .u32(Math.round(price * unitsPerRupee(segment)))
      .u32(3)
      .i16(0);
  };

const touchline =
  (layout: XtsLayout) =>
  (to: Writer, { price }: XtsRecord): Writer => {
    to.i64(1_470_000_000).f64(price);
    if (layout === 'legacy') to.i32(65).u32(6500).u32(7150).u32(130_000);
    else to.i64(65).i64(6500).i64(7150).i64(130_000);
    to.f64(price).i64(1_470_000_000).f64(0.4).f64(price).f64(price).f64(price).f64(price);
    return to.f64(8_450_000).u16(0).u16(0).i16(1).i16(1);
  };

const touchlineV4 = (to: Writer, { price, segment }: XtsRecord): Writer => {
  const units = Math.round(price * unitsPerRupee(segment));
  to.i64(1_470_000_000).i32(units).i64(65).i64(6500).i64(7150).i64(130_000);
  to.i32(units).i64(1_470_000_000).i32(40).i32(units).i32(units).i32(units).i32(units);
  return to.i16(0).i16(0).i16(1).i16(1);
};
