/**
 * The load function of cache entries that change only when the program writes them. Nothing loads such an entry, so
 * the result never arrives.
 */
export const noop = (): Promise<never> => new Promise(() => {});
