/** Values that the page takes in once per display frame: the newest of each key. */
interface FrameBatch<Key, Value> {
  add(entries: Iterable<readonly [Key, Value]>): void;
  /** Hands on what is left, and no longer listens to the page. */
  end(): void;
}

/** How long values wait for a frame. While the screen is locked none may come, though the page counts as visible. */
const LONGEST_MS = 100;

/** A hidden page has no frames; there every batch is handed on at once. */
export const createFrameBatch = <Key, Value>(
  handOn: (batch: ReadonlyMap<Key, Value>) => void,
): FrameBatch<Key, Value> => {
  let pending = new Map<Key, Value>();
  let frame = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const flush = () => {
    cancelAnimationFrame(frame);
    clearTimeout(timer);
    timer = undefined;
    if (pending.size === 0) return;
    const batch = pending;
    pending = new Map();
    handOn(batch);
  };
  const flushWhenHidden = () => {
    if (document.hidden) flush();
  };
  document.addEventListener('visibilitychange', flushWhenHidden);

  return {
    add: (entries) => {
      for (const [key, value] of entries) pending.set(key, value);
      if (document.hidden) flush();
      else if (timer === undefined) {
        frame = requestAnimationFrame(flush);
        timer = setTimeout(flush, LONGEST_MS);
      }
    },
    end: () => {
      document.removeEventListener('visibilitychange', flushWhenHidden);
      flush();
    },
  };
};
