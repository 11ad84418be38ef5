import { QueryClient } from '@tanstack/react-query';

/**
 * The page's one cache. Its entries stay for good: most are prices, accounts and rules that only code reads at
 * the moment it needs them, and by itself the cache drops what no screen shows after five minutes, however often
 * it is written.
 */
export const createQueryCache = (): QueryClient =>
  new QueryClient({ defaultOptions: { queries: { gcTime: Number.POSITIVE_INFINITY } } });
