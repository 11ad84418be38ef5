import type { InstrumentId } from '../records';

type Task = () => Promise<unknown>;

/** The feed's newest prices, while they have to wait. */
export const waitingPrices = new Map<InstrumentId, number>();

/** After a loss the line is "back" until its first new price starts the catching up. */
let state: 'steady' | 'lost' | 'back' = 'steady';
let catchUp: Task | undefined;
let catchingUp: Promise<void> | undefined;
const listeners = new Set<() => void>();

/** Registers what has to be done before prices count again after a lost line. Returns what ends the registration. */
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

/** What the feed's prices have to wait for. Undefined on a line that has stayed up. */
export const beforeFedPrices = (): Promise<void> | undefined => {
  if (state !== 'back') return catchingUp;
  state = 'steady';
  return beginCatchUp();
};

/** What prices that were asked for have to wait for. They also come while the line is down. */
export const beforeAskedPrices = (): Promise<void> | undefined =>
  state === 'steady' ? catchingUp : beginCatchUp();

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

/** Until the line is back, the feed's prices start no catching up: a batch may still bring some of the lost line. */
export const priceLineLost = (): void => {
  state = 'lost';
};

/** The prices of a line that has been silent are as new as those after a loss, and need the same catching up. */
export const priceLineSilent = (): void => {
  state = 'back';
};
