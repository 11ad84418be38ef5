import type { InstrumentId } from '../records';

type Task = () => Promise<unknown>;

/** The feed's newest prices, while they have to wait. */
export const waitingPrices = new Map<InstrumentId, number>();

/** After a loss the line is back, until the first new price has begun the catching up. */
let state: 'steady' | 'lost' | 'back' = 'steady';
let catchUp: Task | undefined;
let catchingUp: Promise<void> | undefined;
const listeners = new Set<() => void>();

/** Says what has to be known before the first prices after a lost line count. Answers what takes that back. */
export const registerCatchUp = (task: Task): (() => void) => {
  catchUp = task;
  return () => {
    if (catchUp === task) catchUp = undefined;
  };
};

const beginCatchUp = (): Promise<void> | undefined => {
  const over = () => {
    catchingUp = undefined;
  };
  catchingUp ??= catchUp?.().then(over, over);
  return catchingUp;
};

/** What the feed's prices have to wait for. On a line that has stayed up that is nothing. */
export const beforeFedPrices = (): Promise<void> | undefined => {
  if (state !== 'back') return catchingUp;
  state = 'steady';
  return beginCatchUp();
};

/** The same for prices that were asked for: they come without the line, too. */
export const beforeAskedPrices = (): Promise<void> | undefined =>
  state === 'steady' ? catchingUp : beginCatchUp();

/** Hears whenever the line sends no more than what is wanted at that moment. */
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

/** A batch may still bring prices of the line that was lost. */
export const priceLineLost = (): void => {
  state = 'lost';
};

/** What a line brings that has been silent is as new as what comes after a loss. */
export const priceLineSilent = (): void => {
  state = 'back';
};
