import { type ApiError, catchErrors } from '../../../gateway';
import { pause } from '../../../model';

const ORDER_RETRY_ATTEMPTS = 3;
const ORDER_RETRY_DELAY_MS = 1000;
/** How long an exit by hand is sent again if it comes too soon for its broker. An entry would come too late by then. */
const EXIT_PATIENCE_MS = 60_000;

/** Every broker's servers say so when an account sends too many orders in a second. */
const RATE_LIMIT_REFUSAL = 'have reached max limit';

/** Why an order has failed for good. */
export interface OrderFailure extends Partial<ApiError> {
  /** The caller tells the user. */
  isSnackbar?: boolean;
  /** The broker may have taken the order all the same. */
  isUnclear?: boolean;
}

/** The call's own record of the failure; a failure of the page itself stays as it is. */
const readFailure = (failure: unknown): OrderFailure => {
  const record = catchErrors(failure);
  if (!(record instanceof Error)) return record;
  return failure instanceof Object ? failure : { message: String(failure) };
};

const isRateLimit = ({ errorData }: OrderFailure): boolean =>
  JSON.stringify(errorData ?? '').includes(RATE_LIMIT_REFUSAL);

/**
 * Whether the broker may have taken the order although the call failed. It has not where it refused the order,
 * or where the request never left.
 */
const isUnclear = (failure: OrderFailure): boolean => {
  const { isError, notSent, statusCode = 0 } = failure;
  const isRefused = (statusCode >= 400 && statusCode < 500) || isRateLimit(failure);
  return isError === true && !notSent && !isRefused;
};

/** Whether a call that has just failed, such as a cancellation, may have reached the broker all the same. */
export const mayHaveArrived = (raised: unknown): boolean => isUnclear(readFailure(raised));

/** Zerodha judges an order once: the same order is refused again. */
const isFinalRefusal = ({ statusCode, url }: OrderFailure): boolean =>
  statusCode === 400 && url?.includes('kite') === true;

interface Patience {
  attempts?: number;
  isExitByHand?: boolean;
}

/**
 * Runs the task of one order, again where it was refused or has not left. Fails with an `OrderFailure`. An order
 * that the broker may have taken is never sent a second time.
 */
export const retryOrderCall = async <Result>(
  task: () => Promise<Result>,
  { attempts = ORDER_RETRY_ATTEMPTS, isExitByHand = false }: Patience = {},
): Promise<Result> => {
  const patientUntil = isExitByHand ? performance.now() + EXIT_PATIENCE_MS : 0;
  for (let attempt = 1; ; ) {
    try {
      return await task();
    } catch (raised) {
      if (!raised) throw raised;
      const failure = readFailure(raised);
      failure.isUnclear = isUnclear(failure);
      const isTooSoon = isRateLimit(failure);
      const isPutOff = (isTooSoon || failure.statusCode === 429) && performance.now() < patientUntil;
      if (!isPutOff && (attempt >= attempts || failure.isUnclear || isFinalRefusal(failure))) {
        failure.isSnackbar = true;
        throw failure;
      }
      if (!isPutOff) attempt += 1;
      await pause(isPutOff || isTooSoon ? ORDER_RETRY_DELAY_MS : 0);
    }
  }
};
