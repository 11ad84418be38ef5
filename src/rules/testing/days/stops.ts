import { now } from '../../../model';

/** A stop loss that the trader sets for all of a position of the primary's. Without a value it is judged no longer. */
export interface TraderStop {
  symbol: string;
  value?: number;
  isSold: boolean;
}

/** Within that time a stop loss is tried. */
export const DUE_MS = 1000;

interface Sources {
  price(symbol: string): number;
  /** By the primary's broker. */
  held(symbol: string): number;
}

/** Has each stop loss judged that the price has passed for long enough. The judge answers whether it is settled. */
export const watchStops = (
  { price, held }: Sources,
  judge: (symbol: string, passedAt: number) => boolean,
) => {
  const stops = new Map<string, { value: number; isSold: boolean; passedAt?: number }>();
  const looking = setInterval(() => {
    for (const [symbol, stop] of stops) {
      const isPassed = stop.isSold ? price(symbol) >= stop.value : price(symbol) <= stop.value;
      stop.passedAt = isPassed ? (stop.passedAt ?? now()) : undefined;
      const { passedAt = Number.POSITIVE_INFINITY } = stop;
      const isSettled = now() - passedAt >= DUE_MS && judge(symbol, passedAt);
      const isClosed = held(symbol) === 0 || held(symbol) < 0 !== stop.isSold;
      if (isSettled || isClosed) stops.delete(symbol);
    }
  }, 100);
  return {
    follow: ({ symbol, value, isSold }: TraderStop) => {
      if (value === undefined) stops.delete(symbol);
      else stops.set(symbol, { value, isSold });
    },
    end: () => clearInterval(looking),
  };
};
