const MOST = 3;
const WITHIN_MS = 5 * 60_000;

/**
 * For a page that starts again by itself: the times at which it has done so, with this one. Nothing when it has done so
 * three times in the last five minutes, for then one more does not help.
 */
export const withReload = (reloads: readonly number[], time: number): number[] | undefined => {
  const recent = reloads.filter((reload) => time - reload < WITHIN_MS);
  return recent.length < MOST ? [...recent, time] : undefined;
};
