import type { InstrumentId, PriceRuleCode } from '../model';

type FailedPriceRuleHandler = (code: PriceRuleCode, instrumentId: InstrumentId) => void;

let failedPriceRuleHandler: FailedPriceRuleHandler | undefined;

/** Lets the rules hear that the exit of a price rule has come to nothing, until the returned function is called. */
export const registerFailedPriceRuleHandler = (handler: FailedPriceRuleHandler): (() => void) => {
  failedPriceRuleHandler = handler;
  return () => {
    if (failedPriceRuleHandler === handler) failedPriceRuleHandler = undefined;
  };
};

export const reportFailedPriceRule: FailedPriceRuleHandler = (code, instrumentId) =>
  failedPriceRuleHandler?.(code, instrumentId);
