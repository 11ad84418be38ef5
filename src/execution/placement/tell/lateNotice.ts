import type { SideOrders } from '../side/sideOrders';
import { createOptionNotice } from './optionNotice';

/** On a sound day an exit has closed its position by then, also where it had to withdraw a waiting order first. */
const LATE_MS = 6000;

const lateText = (options: string): string =>
  `the broker has not carried out the exit of ${options} yet. Check the order book`;

const queuedText = (options: string): string =>
  `the exit of ${options} waits for its turn, as the account takes only so many orders a second`;

/** Says why an exit takes so long: its broker has not answered, or has not even got it. */
export const createLateNotice = (account: string, option: string) => {
  const say = createOptionNotice(account, option);
  /** Since when any exit has had no answer, and since when any that its broker has got has had none. */
  let waitsSince = performance.now();
  let sentSince = waitsSince;
  return {
    look: ({ unansweredExits, unsentExits }: Pick<SideOrders, 'unansweredExits' | 'unsentExits'>): void => {
      const time = performance.now();
      if (unansweredExits === 0) waitsSince = time;
      if (unansweredExits === unsentExits) sentSince = time;
      if (time - sentSince >= LATE_MS) say(lateText);
      else say(time - waitsSince >= LATE_MS ? queuedText : undefined);
    },
    takeBack: () => say(undefined),
  };
};
