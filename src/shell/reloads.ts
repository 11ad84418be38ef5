const MOST = 3;
const WITHIN_MS = 5 * 60_000;

/**
 * The times at which a page has lately reloaded by itself, with this one added. Nothing after three reloads within five
 * minutes, because a further one would not help.
 */
export const withReload = (reloads: readonly number[], time: number): number[] | undefined => {
  const recent = reloads.filter((reload) => time - reload < WITHIN_MS);
  return recent.length < MOST ? [...recent, time] : undefined;
};
