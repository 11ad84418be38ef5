const listeners = new Set<() => void>();

/** Calls the listener when new instrument lists replace missing ones, or those of an earlier day. */
export const onNewInstruments = (listener: () => void): (() => void) => {
  listeners.add(listener);
  return () => listeners.delete(listener);
};

export const tellNewInstruments = (): void => {
  for (const listener of listeners) listener();
};
