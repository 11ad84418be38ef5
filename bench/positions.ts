import type { Figure } from './testing/figure';
import { frameFigures, movePrices, watchFrames } from './testing/livePrices';
import { openSixtyPositions } from './testing/sixtyPositions';

const SECONDS = 10;

/** The option chain with sixty positions below it, while 5,000 prices a second change. */
export const positions = async (): Promise<Figure[]> => {
  const { desktop, client } = await openSixtyPositions();
  const page = desktop.mainPage;
  const stopPrices = movePrices(desktop, client);
  await page.evaluate(watchFrames, 1);
  const frames = await page.evaluate(watchFrames, SECONDS);
  stopPrices();
  await desktop.stop();
  return frameFigures('Chain and 60 positions at 5,000 prices a second', frames);
};
