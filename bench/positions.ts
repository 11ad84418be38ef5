import type { Figure } from './testing/figure';
import { frameFigures, framesUnderPrices } from './testing/livePrices';
import { openSixtyPositions } from './testing/sixtyPositions';

/** The option chain with sixty positions below it, while 5,000 prices a second change. */
export const positions = async (): Promise<Figure[]> => {
  const { desktop, client } = await openSixtyPositions();
  const frames = await framesUnderPrices(desktop, client);
  await desktop.stop();
  return frameFigures('Chain and 60 positions at 5,000 prices a second', frames);
};
