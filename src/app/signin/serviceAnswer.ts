import { enqueueSnackbar } from 'notistack';
import type { ApiError } from '../../gateway';
import { catchErrors } from '../../model';

const PATIENCE_MS = 30_000;

/** A failure of our own, in the form in which the account service's failures arrive. */
export const failureSaying = (message: string): Error => {
  const failure: ApiError = { isError: true, message, errorData: { message } };
  return new Error(JSON.stringify(failure));
};

/**
 * What the account service answers. Without an answer for half a minute, or with one that cannot be read, the
 * request has failed: whoever waits for it learns of that and can try again.
 */
export const answerOf = async <Answer>(request: Promise<Answer>): Promise<Answer> => {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const silence = new Promise<never>((_, fail) => {
    timer = setTimeout(() => fail(failureSaying('No answer came in time.')), PATIENCE_MS);
  });
  try {
    const answer = await Promise.race([request, silence]);
    if (typeof answer !== 'string' || answer === '') return answer;
  } finally {
    clearTimeout(timer);
  }
  throw failureSaying('The answer cannot be read.');
};

/** What the account service says of a failed request; empty when it answered without a word. */
const reasonOf = (failure: unknown): string => {
  const { isError, statusCode, errorData } = catchErrors(failure);
  if (errorData?.message) return String(errorData.message);
  return isError && !statusCode ? 'The account service cannot be reached.' : '';
};

/** Shows why a request to the account service has failed, behind the words that say what has failed. */
export const notifyFailure = (failure: unknown, what = ''): void => {
  const text = what + reasonOf(failure) || 'The account service has failed. Please try again.';
  enqueueSnackbar(text, { variant: 'error' });
};
