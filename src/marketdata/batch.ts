const BATCH_INTERVAL = 100;

/** Values on their way to the page: the newest of each key, all together, as a rule every 100 ms. */
export interface Batch<Key, Value> {
  /** A later value takes the place of the earlier one. */
  set(key: Key, value: Value): void;
  start(): void;
  stop(): void;
  clear(): void;
}

export const createBatch = <Key, Value>(
  handOn: (entries: [Key, Value][]) => void,
  interval = BATCH_INTERVAL,
): Batch<Key, Value> => {
  const pending = new Map<Key, Value>();
  let timer: ReturnType<typeof setInterval> | undefined;

  const flush = () => {
    if (pending.size === 0) return;
    const entries = [...pending];
    pending.clear();
    handOn(entries);
  };
  return {
    set: (key, value) => void pending.set(key, value),
    start: () => {
      timer ??= setInterval(flush, interval);
    },
    stop: () => {
      clearInterval(timer);
      timer = undefined;
    },
    clear: () => pending.clear(),
  };
};
