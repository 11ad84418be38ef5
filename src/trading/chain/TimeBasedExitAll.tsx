/** Exits shares of all positions, at once or at a time of the day. Still to be built. */
export const TimeBasedExitAll = () => null;
