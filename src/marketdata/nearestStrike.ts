/** The listed strike nearest a price; between two strikes the upper one. Undefined without an interval. */
export const nearestStrike = (price: number, interval: number | undefined): number | undefined =>
  interval ? Math.round(price / interval) * interval : undefined;
