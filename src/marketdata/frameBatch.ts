/** Values that the page takes in once per display frame: the newest of each key. */
interface FrameBatch<Key, Value> {
  add(entries: Iterable<readonly [Key, Value]>): void;
  /** Hands on what is left, and no longer listens to the page. */
  end(): void;
}

/** A hidden page has no frames; there every batch is handed on at once. */
export const createFrameBatch = <Key, Value>(
  handOn: (batch: ReadonlyMap<Key, Value>) => void,
): FrameBatch<Key, Value> => {
  let pending = new Map<Key, Value>();
  let frame: number | undefined;

  const flush = () => {
    if (frame !== undefined) cancelAnimationFrame(frame);
    frame = undefined;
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
      else frame ??= requestAnimationFrame(flush);
    },
    end: () => {
      document.removeEventListener('visibilitychange', flushWhenHidden);
      flush();
    },
  };
};
