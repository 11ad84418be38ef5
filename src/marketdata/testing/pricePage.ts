import { notifyManager, QueryClient, QueryObserver } from '@tanstack/react-query';
import { ipcBridge } from '../../shell/bridge/page';
import { quoteKey } from '..';
import { createFrameBatch } from '../frameBatch';
import { writeQuote } from '../quotes';
import type { InstrumentId } from '../records';

/** Cells on the screen that follow a price each. */
const CELLS = 120;

const cache = new QueryClient({ defaultOptions: { queries: { gcTime: Number.POSITIVE_INFINITY } } });
const wallClock = () => performance.timeOrigin + performance.now();

const takeTicks = (prices: Iterable<readonly [InstrumentId, number]>) =>
  notifyManager.batch(() => {
    for (const [id, price] of prices) writeQuote(cache, id, price);
  });

/** Chromium lets timers that follow one another run every four milliseconds. */
const TIMER_INTERVAL = 4;

/**
 * Takes in the prices that the main process sends. Notes when each price of the first instrument has reached
 * its cell, and for each second the longest time for which the page could do nothing else.
 */
export const followPrices = (ids: number[]) => {
  const seen = { arrivals: {} as Record<number, number>, pauses: [] as number[] };
  for (const id of ids.slice(0, CELLS)) {
    new QueryObserver(cache, { queryKey: quoteKey(id), enabled: false }).subscribe(({ data }) => {
      if (id === ids[0] && typeof data === 'number') seen.arrivals[data] ??= wallClock();
    });
  }
  const frames = createFrameBatch<InstrumentId, number>(takeTicks);
  ipcBridge()!.on('xts-binary-packet', (_event, prices) => frames.add(prices));

  const start = performance.now();
  let last = start;
  setInterval(() => {
    const time = performance.now();
    const second = Math.floor((time - start) / 1000);
    seen.pauses[second] = Math.max(seen.pauses[second] ?? 0, time - last - TIMER_INTERVAL);
    last = time;
  }, 0);
  return seen;
};

/** Writes so many prices without a pause, as a long day does. */
export const writePrices = (ids: number[], count: number) => {
  for (let round = 1; round <= count / ids.length; round++) {
    takeTicks(ids.map((id) => [id, 100 + (round % 1000) / 20]));
  }
};
