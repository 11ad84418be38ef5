import { now, pause, tradingHours } from '../../model';
import { beginCatchUp, isCatchingUp } from './priceLine';
import { silentSince } from './silence';

const LOOK_AGAIN_MS = 100;
/** A line that has not outlived a sleep is opened anew after five seconds at most, and soon brings prices. */
const PATIENCE_MS = 8000;
/** So shortly before the close, an exit that waits could come too late. */
const LAST_MOMENTS_MS = 15_000;

const isSilent = (): boolean =>
  silentSince() !== undefined && tradingHours(now() + LAST_MOMENTS_MS) === 'within';

const whileTrue = async (isTrue: () => boolean, patience = Number.POSITIVE_INFINITY): Promise<void> => {
  const end = performance.now() + patience;
  while (isTrue() && performance.now() < end) await pause(LOOK_AGAIN_MS);
};

/**
 * What was due before a sleep of the computer would act as soon as it wakes, when positions and prices are still old. It
 * waits here for new ones. If no price comes in time, it only has the books read.
 */
export const untilCaughtUp = async (): Promise<void> => {
  await whileTrue(isSilent, PATIENCE_MS);
  if (isSilent()) void beginCatchUp();
  await whileTrue(isCatchingUp);
};
