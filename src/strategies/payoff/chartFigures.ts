import type { PayoffPoint } from '../records';

export const SERIES_COLOURS = { Profit: 'rgb(53, 151, 102)', Loss: 'rgb(209, 41, 61)' };

/** Each point belongs to one series and leaves a gap in the other. */
export const seriesOf = (payoffs: readonly PayoffPoint[]) =>
  payoffs.map((point) => ({
    ...point,
    Profit: point.profit >= 0 ? point.profit : null,
    Loss: point.profit < 0 ? point.profit : null,
  }));

/** The round prices that the price axis names. The more steps a span has, the further apart they stand. */
export const priceTicksOf = (lowest: number, highest: number): number[] => {
  const span = highest - lowest;
  const step = span > 12_000 ? 2000 : 500;
  const tickCount = Math.floor(span / step);
  const unit = tickCount > 14 ? 2000 : tickCount > 10 ? 1000 : 500;
  const gap = Math.max(step, unit);
  const first = Math.ceil(lowest / gap);
  return Array.from({ length: Math.floor(highest / gap) - first + 1 }, (_, place) => (first + place) * gap);
};

/** " (-0.82%)", to stand behind a price; nothing while the spot is unknown. */
export const distanceFromSpot = (price: number, spot: number | undefined): string =>
  spot ? ` (${(((price - spot) / spot) * 100).toFixed(2)}%)` : '';
