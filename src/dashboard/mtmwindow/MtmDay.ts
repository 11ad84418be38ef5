import { type MtmPoint, utcDay } from '../../model';
import { loadMtmHistory } from '../../model/page';
import { MtmSeries, mergeMtmPoints } from '../../ui/charts/page';

/** For more points than these, drawing the whole day anew is faster than adding each. */
const MOST_ADDED_SINGLY = 30;

/** Gets the points that were added behind all others, or none when the day has changed further back. */
type Listener = (newest?: readonly MtmPoint[]) => void;

/**
 * One account's MTM of one day, gathered from the database and from the lists in memory. The day only grows: a point
 * that was shown stays, also when it moves from memory into the database.
 */
export class MtmDay {
  /** In the order of time. */
  points: MtmPoint[] = [];
  perSecond = new MtmSeries([], 1);
  readonly #day: string;
  readonly #accountId: string;
  readonly #listeners = new Set<Listener>();
  #lastStored = 0;
  #reading = Promise.resolve();

  constructor(day: string, accountId: string) {
    this.#day = day;
    this.#accountId = accountId;
  }

  readonly subscribe = (listener: Listener): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  /** Takes this day's points of a list in memory. A window that loads anew may start with those of another day. */
  take(list: readonly MtmPoint[]): void {
    this.#add(list.filter(({ timestamp }) => utcDay(timestamp) === this.#day));
  }

  /** Reads what has been stored since the last reading. */
  readStored(): Promise<void> {
    this.#reading = this.#reading
      .then(() => loadMtmHistory(this.#day, this.#accountId, this.#lastStored))
      .then((stored) => {
        this.#lastStored = stored.at(-1)?.timestamp ?? this.#lastStored;
        this.#add(stored);
      })
      .catch((failure) => console.error('Failed to load the MTM history:', failure));
    return this.#reading;
  }

  #add(list: readonly MtmPoint[]): void {
    const unknown = list.filter((point) => !this.#has(point));
    if (unknown.length === 0) return;
    const areNewest = unknown.every(
      ({ timestamp }, place) =>
        timestamp > ((unknown[place - 1] ?? this.points.at(-1))?.timestamp ?? Infinity),
    );
    if (areNewest && unknown.length <= MOST_ADDED_SINGLY) {
      for (const point of unknown) this.perSecond.add(point);
      this.points.push(...unknown);
      this.#tell(unknown);
      return;
    }
    this.points = mergeMtmPoints(this.points, unknown).sort((one, other) => one.timestamp - other.timestamp);
    this.perSecond = new MtmSeries(this.points, 1);
    this.#tell();
  }

  #has({ timestamp }: MtmPoint): boolean {
    let [from, to] = [0, this.points.length];
    while (from < to) {
      const middle = (from + to) >> 1;
      if (this.points[middle]!.timestamp < timestamp) from = middle + 1;
      else to = middle;
    }
    return this.points[from]?.timestamp === timestamp;
  }

  #tell(newest?: readonly MtmPoint[]): void {
    for (const listener of this.#listeners) listener(newest);
  }
}
