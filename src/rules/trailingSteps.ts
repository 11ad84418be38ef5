/** How many whole steps fit into a distance. In binary 110.1 - 100.1 is a little less than 10. */
export const wholeSteps = (distance: number, step: number): number =>
  Math.max(0, Math.floor(distance / step + 1e-6));
