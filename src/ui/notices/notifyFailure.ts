import { enqueueSnackbar } from 'notistack';
import { catchErrors } from '../../gateway';

/** What the account service says of a failed request; empty when it answered without a word. */
const reasonOf = (failure: unknown): string => {
  const { isError, statusCode, errorData } = catchErrors(failure);
  if (errorData?.message) return String(errorData.message);
  return isError && !statusCode ? 'The account service cannot be reached.' : '';
};

/** Shows why a request to the account service has failed, behind `what`, which names the request. Answers the text. */
export const notifyFailure = (failure: unknown, what = ''): string => {
  const text = what + reasonOf(failure) || 'The account service has failed. Please try again.';
  enqueueSnackbar(text, { variant: 'error' });
  return text;
};
