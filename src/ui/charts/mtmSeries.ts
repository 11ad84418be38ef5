import { inPaise, type MtmPoint } from '../../model';

/** `time` is the start of a bucket, in seconds since 1970. */
export interface MtmBucket {
  time: number;
  value: number;
}

/** The start of the bucket in which a moment lies, in seconds. Buckets are counted from 1970. */
export const bucketOf = (timestamp: number, seconds: number): number => {
  const second = Math.floor(timestamp / 1000);
  return seconds > 0 ? Math.floor(second / seconds) * seconds : second;
};

/** The lists one after the other, with only the first point of each timestamp. */
export const mergeMtmPoints = (...lists: (readonly MtmPoint[])[]): MtmPoint[] => {
  const seen = new Set<number>();
  return ([] as MtmPoint[])
    .concat(...lists)
    .filter(({ timestamp }) => !seen.has(timestamp) && seen.add(timestamp));
};

/** Of equal extremes the earlier one stays. */
const higher = (high: MtmBucket | undefined, later: MtmBucket | undefined) =>
  !high || (later && later.value > high.value) ? later : high;
const lower = (low: MtmBucket | undefined, later: MtmBucket | undefined) =>
  !low || (later && later.value < low.value) ? later : low;

/** An MTM in buckets of some seconds, with its high and its low. The last point of a bucket gives it its value. */
export class MtmSeries {
  readonly buckets: MtmBucket[] = [];
  readonly #seconds: number;
  /** High and low without the last bucket, whose value may still change. */
  #high?: MtmBucket;
  #low?: MtmBucket;

  constructor(points: readonly MtmPoint[], seconds: number) {
    this.#seconds = seconds;
    const byBucket = (one: MtmPoint, other: MtmPoint) =>
      bucketOf(one.timestamp, seconds) - bucketOf(other.timestamp, seconds);
    for (const point of points.toSorted(byBucket)) this.add(point);
  }

  get last(): MtmBucket | undefined {
    return this.buckets.at(-1);
  }

  get high(): MtmBucket | undefined {
    return higher(this.#high, this.last);
  }

  get low(): MtmBucket | undefined {
    return lower(this.#low, this.last);
  }

  /** High and low with their times, as a share caption takes them. */
  get extremes() {
    const { high, low } = this;
    return { high: high?.value, highTime: high?.time, low: low?.value, lowTime: low?.time };
  }

  /** Adds a point, which has to lie in the last bucket or after it. Answers the bucket of the point. */
  add({ timestamp, mtm }: MtmPoint): MtmBucket {
    const bucket = { time: bucketOf(timestamp, this.#seconds), value: inPaise(mtm) };
    if (this.last?.time === bucket.time) this.buckets.pop();
    this.#high = this.high;
    this.#low = this.low;
    this.buckets.push(bucket);
    return bucket;
  }
}
