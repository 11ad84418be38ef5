import { now } from '../../../model';

/** A stop loss that the trader sets on a position of the primary's. Without a value it is judged no longer. */
export interface TraderStop {
  symbol: string;
  value?: number;
  isSold: boolean;
  /** If the stop loss closes a part: how far from the price of its hit the next one stands, which closes the rest. */
  next?: number;
}

interface StandingStop extends Omit<TraderStop, 'symbol'> {
  value: number;
  passedAt?: number;
}

/** How long a passed stop loss may take until its exit is tried. */
export const DUE_MS = 1000;

/** How far a price may have moved since the program has seen it. */
const TREMOR = 0.2;

interface Sources {
  price(symbol: string): number;
  /** What the primary holds, by its broker's books. */
  held(symbol: string): number;
}

/** Has each stop loss judged that the price has passed for long enough. The judge returns whether that is settled. */
export const watchStops = (
  { price, held }: Sources,
  judge: (symbol: string, passedAt: number) => boolean,
) => {
  const stops = new Map<string, StandingStop>();
  const looking = setInterval(() => {
    for (const [symbol, stop] of stops) {
      const isPassed = stop.isSold ? price(symbol) >= stop.value : price(symbol) <= stop.value;
      if (isPassed && stop.next) {
        stop.value = price(symbol) + (stop.next + TREMOR) * (stop.isSold ? 1 : -1);
        stop.next = undefined;
        continue;
      }
      stop.passedAt = isPassed ? (stop.passedAt ?? now()) : undefined;
      const { passedAt = Number.POSITIVE_INFINITY } = stop;
      const isSettled = now() - passedAt >= DUE_MS && judge(symbol, passedAt);
      const isClosed = held(symbol) === 0 || held(symbol) < 0 !== stop.isSold;
      if (isSettled || isClosed) stops.delete(symbol);
    }
  }, 100);
  return {
    follow: ({ symbol, value, ...stop }: TraderStop) => {
      if (value === undefined) stops.delete(symbol);
      else stops.set(symbol, { value, ...stop });
    },
    end: () => clearInterval(looking),
  };
};
