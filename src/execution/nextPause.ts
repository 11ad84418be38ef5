const FIRST_PAUSE_MS = 2000;
const LONGEST_PAUSE_MS = 16_000;

/** Before the next try, by the pause before the last one: a server that refuses everything must not be flooded. */
export const nextPause = (last?: number): number =>
  last ? Math.min(LONGEST_PAUSE_MS, 2 * last) : FIRST_PAUSE_MS;
