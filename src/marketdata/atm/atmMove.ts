import { InstrumentIntervals } from '../../model';
import { haveFirstTradesPassed } from '../priceMoves';

/** How long a strike must stay the same. A move's prices do not come together: the index may be first, the put last. */
const SETTLE_MS = 250;
/** A level must not wait any longer, also where a price never comes. Only after a gap it waits for the new strike. */
const LONGEST_MS = 1000;

/**
 * Whether an ATM strike may still be that of before the night or a sleep: the index has left it far behind, and the options
 * there have had no time to trade. The old straddle then costs many times as much as the new one.
 */
export const isAtmOld = (strike = 0, spot = 0, underlying: string): boolean =>
  strike > 0 &&
  spot > 0 &&
  Math.abs(spot - strike) >= 2 * Number(InstrumentIntervals[underlying]) &&
  !haveFirstTradesPassed();

/** Tells when an ATM strike has settled, because what is compared with a level must belong to one moment. */
export class AtmMove {
  /** The strike that has been compared last. */
  #settled?: number;
  /** The strike that comes next, and since when it has been the same. */
  #next?: number;
  #nextSince = 0;
  #begunAt?: number;

  /**
   * Whether the premium at the ATM strike may be compared now. `strike` is missing while it has no price, and `isOld` tells
   * that the page still has the one of before a gap.
   */
  isOver(strike: number | undefined, isOld = false): boolean {
    const present = performance.now();
    if (strike !== undefined && (strike === this.#settled || this.#settled === undefined)) {
      this.#settled = strike;
      this.#begunAt = undefined;
      return true;
    }
    this.#begunAt ??= present;
    if (strike !== this.#next) {
      this.#next = strike;
      this.#nextSince = present;
    }
    const isQuiet = strike !== undefined && present - this.#nextSince >= SETTLE_MS;
    if (!isQuiet && present - this.#begunAt < LONGEST_MS) return false;
    if (strike === undefined) return !isOld;
    this.#settled = strike;
    this.#begunAt = undefined;
    return true;
  }
}
