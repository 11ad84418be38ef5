type Listener = (accountId: number) => void;

const listeners = new Set<Listener>();

/** Tells `listener` of every line to a broker that has ended unasked or could not be opened. */
export const onLostLine = (listener: Listener): (() => void) => {
  listeners.add(listener);
  return () => listeners.delete(listener);
};

export const tellLostLine: Listener = (accountId) => {
  for (const listener of listeners) listener(accountId);
};
