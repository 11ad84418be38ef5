/**
 * The load function of cache entries that nothing loads: they change only when someone writes them. Its result
 * never arrives.
 */
export const noop = (): Promise<never> => new Promise(() => {});
