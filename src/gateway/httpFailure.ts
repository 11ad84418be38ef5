/** No whole reply came: the other side was not reached, was too slow, or the connection broke. */
export class HttpFailure extends Error {
  override name = 'HttpFailure';

  constructor(
    message: string,
    /** The request has certainly not reached the other side. */
    readonly notSent = false,
  ) {
    super(message);
  }
}

/** `timeout` in milliseconds. */
export const noAnswerWithin = (timeout = 0): string => `No answer within ${timeout / 1000} s`;
