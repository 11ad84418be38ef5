import type { ApiError } from './records';

const NO_REASON = 'An error occurred during the API call.';

/** The text in which a failed call reaches its caller. Fields without a value are left out of it. */
export const apiErrorText = (
  error: Omit<ApiError, 'isError' | 'errorData'> & { errorData?: unknown },
): string => {
  const { url, message, statusCode, errorData, notSent } = error;
  return `${JSON.stringify({ url, message: message || NO_REASON, statusCode, errorData, isError: true, notSent })}\n`;
};

/** The error text of a request that is not sent, because the broker would misread it. */
export const refusalText = (url: string | undefined, message: string): string =>
  apiErrorText({ url, message, statusCode: 400 });
