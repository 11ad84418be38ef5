/** What a field holds: nothing when it is empty, NaN when it is no number. */
export const readNumber = (typed: string | number | null | undefined): number | undefined => {
  if (typed === null || typed === undefined || String(typed).trim() === '') return undefined;
  return Number.isFinite(Number(typed)) ? Number(typed) : Number.NaN;
};

/** A sum of prices as it is on paper: 0.1 + 0.2 must not lie above a level of 0.3. */
export const exactSum = (sum: number): number => Math.round(sum * 1e8) / 1e8 + 0;
