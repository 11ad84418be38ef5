const listeners = new Set<() => void>();

/** Hears when instrument lists have come that were missing or those of an earlier day. */
export const onNewInstruments = (listener: () => void): (() => void) => {
  listeners.add(listener);
  return () => listeners.delete(listener);
};

export const tellNewInstruments = (): void => {
  for (const listener of listeners) listener();
};
