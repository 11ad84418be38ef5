/** Something that a service or the exchange does not do, with its words for the caller. */
export class Refusal extends Error {
  constructor(
    message: string,
    /** The HTTP status, where it is not the service's usual one. */
    readonly status?: number,
  ) {
    super(message);
  }
}

export const refuseUnless: (condition: unknown, message: string, status?: number) => asserts condition = (
  condition,
  message,
  status,
) => {
  if (!condition) throw new Refusal(message, status);
};
