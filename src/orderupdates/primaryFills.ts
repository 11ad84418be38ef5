let primaryFillHandler: (() => void) | undefined;

/** Lets the rules hear that the primary account has traded, until the returned function is called. */
export const registerPrimaryFillHandler = (handler: () => void): (() => void) => {
  primaryFillHandler = handler;
  return () => {
    if (primaryFillHandler === handler) primaryFillHandler = undefined;
  };
};

export const reportPrimaryFills = (): void => primaryFillHandler?.();
