import { type ApiError, catchErrors } from '../../gateway';
import { pause } from '../../model';

const ORDER_RETRY_ATTEMPTS = 3;
const ORDER_RETRY_DELAY_MS = 1000;
/** So often an exit is sent again that the broker has refused for coming too soon. Others would open something late. */
const MOST_TURNS_OF_EXIT = 60;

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

const isRateLimit = ({ statusCode, errorData }: OrderFailure): boolean =>
  statusCode === 429 || JSON.stringify(errorData ?? '').includes(RATE_LIMIT_REFUSAL);

/**
 * Whether the broker may have taken the order although the call failed. It has not where it refused the order,
 * or where the request never left.
 */
const isUnclear = (failure: OrderFailure): boolean => {
  const { isError, notSent, statusCode = 0 } = failure;
  const isRefused = (statusCode >= 400 && statusCode < 500) || isRateLimit(failure);
  return isError === true && !notSent && !isRefused;
};

/** Zerodha judges an order once: the same order is refused again. */
const isFinalRefusal = ({ statusCode, url }: OrderFailure): boolean =>
  statusCode === 400 && url?.includes('kite') === true;

/**
 * Runs the task of one order, again where it was refused or has not left. Fails with an `OrderFailure`. An order
 * that the broker may have taken is never sent a second time.
 */
export const retryOrderCall = async <Result>(
  task: () => Promise<Result>,
  { attempts = ORDER_RETRY_ATTEMPTS, isExit = false } = {},
): Promise<Result> => {
  for (let attempt = 1; ; attempt++) {
    try {
      return await task();
    } catch (raised) {
      if (!raised) throw raised;
      const failure = readFailure(raised);
      failure.isUnclear = isUnclear(failure);
      const isTooSoon = isRateLimit(failure);
      const most = isTooSoon && isExit ? MOST_TURNS_OF_EXIT : attempts;
      if (attempt >= most || failure.isUnclear || (isFinalRefusal(failure) && !isTooSoon)) {
        failure.isSnackbar = true;
        throw failure;
      }
      await pause(isTooSoon ? ORDER_RETRY_DELAY_MS : 0);
    }
  }
};
