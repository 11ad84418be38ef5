import type { MarketTick } from './records';

/** Takes the new prices of one moment, when all of them stand in the quote cache. */
type TickHandler = (ticks: readonly MarketTick[]) => void;

let tickHandler: TickHandler | undefined;

/** Lets the rules follow the prices of the primary account's feed, until the returned function is called. */
export const registerTickHandler = (handler: TickHandler): (() => void) => {
  tickHandler = handler;
  return () => {
    if (tickHandler === handler) tickHandler = undefined;
  };
};

export const tellRules = (ticks: readonly MarketTick[]): void => {
  if (ticks.length > 0) tickHandler?.(ticks);
};
