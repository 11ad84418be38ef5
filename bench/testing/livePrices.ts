import type { Desktop } from '../../e2e/harness';
import type { TradingAccount } from '../../sandbox';
import type { Figure } from './figure';

const CHANGES_A_SECOND = 5_000;
const SECONDS = 10;

/** Moves the prices that the page follows up and down, `CHANGES_A_SECOND` in all. Returns what ends that. */
export const movePrices = ({ sandbox }: Desktop, { clientCode }: TradingAccount) => {
  const { market } = sandbox;
  const priceOf = market.price.bind(market);
  let round = 0;
  market.price = (instrument) => Math.round((priceOf(instrument) + 5 + (round % 7) / 20) * 100) / 100;
  const count = sandbox.feeds.xts.subscriptionsOf(clientCode).length;
  const start = performance.now();
  const timer = setInterval(() => {
    const due = ((performance.now() - start) / 1000) * (CHANGES_A_SECOND / count);
    for (; round < due; round++) market.emit('tick');
  }, 5);
  return () => {
    clearInterval(timer);
    // The next call would come on top of this one, and reach the rules that are armed.
    market.price = priceOf;
  };
};

/** Runs in the page. */
export const watchFrames = async (seconds: number) => {
  const frame = () => new Promise<number>((settle) => requestAnimationFrame(settle));
  const start = await frame();
  let last = start;
  let frames = 0;
  let longestPause = 0;
  while (last - start < seconds * 1000) {
    const time = await frame();
    longestPause = Math.max(longestPause, time - last);
    last = time;
    frames++;
  }
  return { framesPerSecond: (frames * 1000) / (last - start), longestPause };
};

/** The main page's frames while the prices move, after a second to warm up. */
export const framesUnderPrices = async (desktop: Desktop, client: TradingAccount) => {
  const page = desktop.mainPage;
  const stopPrices = movePrices(desktop, client);
  await page.evaluate(watchFrames, 1);
  const frames = await page.evaluate(watchFrames, SECONDS);
  stopPrices();
  return frames;
};

/** A screen's sixty frames count as reached when at most one in a hundred is lost. */
export const frameFigures = (screen: string, frames: Awaited<ReturnType<typeof watchFrames>>): Figure[] => [
  { name: `${screen}: frames`, value: frames.framesPerSecond, unit: '/s', atLeast: 59.4 },
  { name: `${screen}: longest pause`, value: frames.longestPause, unit: 'ms', atMost: 50 },
];
