import type { PayoffPoint } from '../records';

export const SERIES_COLOURS = { Profit: 'rgb(53, 151, 102)', Loss: 'rgb(209, 41, 61)' };

/** Each point belongs to one series and leaves a gap in the other. */
export const seriesOf = (payoffs: readonly PayoffPoint[]) =>
  payoffs.map((point) => ({
    ...point,
    Profit: point.profit >= 0 ? point.profit : null,
    Loss: point.profit < 0 ? point.profit : null,
  }));

/** The ticks of the price axis, at even distances, and their rounded labels. */
export const priceAxisOf = (lowest: number, highest: number) => {
  const span = highest - lowest;
  const tickCount = Math.floor(span / (span > 12_000 ? 2000 : 500));
  const unit = tickCount > 14 ? 2000 : tickCount > 10 ? 1000 : 500;
  return {
    ticks: Array.from({ length: tickCount + 1 }, (_, place) => lowest + (span * place) / tickCount),
    labelOf: (tick: number) => (Math.round(tick / unit) * unit).toLocaleString('en-IN'),
  };
};

/** " (-0.82%)", to stand behind a price; nothing while the spot is unknown. */
export const distanceFromSpot = (price: number, spot: number | undefined): string =>
  spot ? ` (${(((price - spot) / spot) * 100).toFixed(2)}%)` : '';
