import type { ApiError } from '../../gateway';

/** A failure of our own, in the form in which the account service's failures arrive. */
export const failureSaying = (message: string): Error => {
  const failure: ApiError = { isError: true, message, errorData: { message } };
  return new Error(JSON.stringify(failure));
};
