import { useSyncExternalStore } from 'react';
import { priceLineSilent } from './priceLine';

let renewals = 0;
const listeners = new Set<() => void>();

export const onRenewal = (listener: () => void): (() => void) => {
  listeners.add(listener);
  return () => listeners.delete(listener);
};

/** Ends every line of the page and opens it anew. The streams stay, and so name what they have missed. */
export const renewLines = (): void => {
  priceLineSilent();
  renewals += 1;
  for (const listener of [...listeners]) listener();
};

/** For a line that an effect holds: it changes when the line is to be opened anew. */
export const useRenewals = (): number => useSyncExternalStore(onRenewal, () => renewals);
