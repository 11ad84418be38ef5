import { useSyncExternalStore } from 'react';
import { priceLineSilent } from './priceLine';

let renewals = 0;
const listeners = new Set<() => void>();

export const onRenewal = (listener: () => void): (() => void) => {
  listeners.add(listener);
  return () => listeners.delete(listener);
};

/** Ends every line of the page and opens it anew. The order streams stay, and so can name what they have missed. */
export const renewLines = (): void => {
  priceLineSilent();
  renewals += 1;
  for (const listener of [...listeners]) listener();
};

/** A number for effects that hold a line: it changes when the line has to be opened anew. */
export const useRenewals = (): number => useSyncExternalStore(onRenewal, () => renewals);
