import type { InstrumentId } from '../records';
import { notePrices, silentSince } from './silence';
import { hasSleptSince, newestSleep } from './sleep';

type Task = () => Promise<unknown>;

/** The feed's newest prices, while they have to wait. */
export const waitingPrices = new Map<InstrumentId, number>();

/** After a loss the line is "back" until its first new price starts the catching up. */
let state: 'steady' | 'lost' | 'back' = 'steady';
/** What has to be done before prices count again after a loss or a silence: the books are read first, then all prices. */
const steps: { books?: Task; prices?: Task } = {};
let catchingUp: Promise<void> | undefined;
/** The newest sleep of which the page knows what it has missed. */
let knownSleep = newestSleep();
export const isCatchingUp = (): boolean => catchingUp !== undefined;
const listeners = new Set<() => void>();

/** Registers a step of the catching up. Returns what ends the registration. */
export const registerCatchUp = (step: keyof typeof steps, task: Task): (() => void) => {
  steps[step] = task;
  return () => {
    if (steps[step] === task) delete steps[step];
  };
};

export const beginCatchUp = (): Promise<void> | undefined => {
  const sleep = newestSleep();
  const over = () => {
    catchingUp = undefined;
    knownSleep = sleep;
  };
  catchingUp ??= steps
    .books?.()
    .then(() => steps.prices?.())
    .then(over, over);
  return catchingUp;
};

/** Whether the prices on the page may be older than its positions: no new ones have come, or they wait. */
export const arePricesOld = (): boolean => silentSince() !== undefined || isCatchingUp();

/** Whether the computer has slept since a time, and the page does not know yet what it has missed. */
export const isBehind = (since = Number.NEGATIVE_INFINITY): boolean =>
  arePricesOld() && newestSleep() !== knownSleep && hasSleptSince(since);

/** What the feed's prices have to wait for. Undefined on a line that has stayed up and brought prices. */
export const beforeFedPrices = (): Promise<void> | undefined => {
  const areFirst = notePrices() || state === 'back';
  if (state === 'back') state = 'steady';
  if (areFirst) return beginCatchUp();
  // A sleep before the opening has missed nothing. A clock that was set right passes for one, too.
  if (!catchingUp) knownSleep = newestSleep();
  return catchingUp;
};

/** What prices that were asked for have to wait for. They also come while the line is down. */
export const beforeAskedPrices = (): Promise<void> | undefined =>
  state === 'lost' ? beginCatchUp() : beforeFedPrices();

/** Tells `listener` whenever the line has begun to send only what is wanted at that moment. */
export const onSentAnew = (listener: () => void): (() => void) => {
  listeners.add(listener);
  return () => listeners.delete(listener);
};

export const sentAnew = (): void => {
  for (const listener of listeners) listener();
};

export const priceLineOpened = (): void => {
  if (state === 'lost') state = 'back';
  sentAnew();
};

/** Until the line is back, only a silence starts the catching up: a batch may still bring prices of the lost line. */
export const priceLineLost = (): void => {
  state = 'lost';
};

/** The prices of a line that has been silent are as new as those after a loss, and need the same catching up. */
export const priceLineSilent = (): void => {
  state = 'back';
};
