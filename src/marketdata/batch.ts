import { debounce } from './debounce';

/** A move of the market is over when no value has come for so long. */
const QUIET_MS = 20;
/** Values are handed on after this time at the latest, also in a market that never rests. */
const LONGEST_MS = 100;

/** Values on their way to the page: the newest of each key. */
export interface Batch<Key, Value> {
  /** A later value takes the place of the earlier one. */
  set(key: Key, value: Value): void;
  start(): void;
  stop(): void;
  clear(): void;
}

/**
 * Hands on together what belongs to one move of the market. Many brokers send each price alone, and an MTM is wrong if
 * it counts the new price of one leg and old prices of the others.
 */
export const createBatch = <Key, Value>(
  handOn: (entries: [Key, Value][]) => void,
  longest = LONGEST_MS,
): Batch<Key, Value> => {
  const pending = new Map<Key, Value>();
  let isRunning = false;
  /** Whether anything has come since the move seemed to be over. */
  let isMoving = false;

  const flush = () => {
    if (pending.size === 0) return;
    const entries = [...pending];
    pending.clear();
    handOn(entries);
  };
  const unlessMoving = () => {
    if (isRunning && !isMoving) flush();
  };
  const seemsOver = () => {
    isMoving = false;
    // Messages that have come while the thread was busy are read first.
    setTimeout(unlessMoving, 0);
  };
  const whenOver = debounce(seemsOver, QUIET_MS, { every: longest, run: flush });
  return {
    set: (key, value) => {
      pending.set(key, value);
      isMoving = true;
      if (isRunning) whenOver.ask();
    },
    start: () => {
      isRunning = true;
      whenOver.ask();
    },
    stop: () => {
      isRunning = false;
      whenOver.cancel();
    },
    clear: () => pending.clear(),
  };
};
