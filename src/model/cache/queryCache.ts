import { focusManager, hashKey, QueryClient } from '@tanstack/react-query';

/**
 * The page's one cache. Its entries stay for good: most are prices, accounts and rules that only code reads at
 * the moment it needs them, and by itself the cache drops what no screen shows after five minutes, however often
 * it is written. Calls are made whatever the browser thinks of the network: held back until it is "online" again,
 * an order could go out minutes after it was meant. Nor does a call that has failed wait with its next attempt until
 * the trader opens a minimised window.
 */
export const createQueryCache = (): QueryClient => {
  focusManager.setFocused(true);
  const cache = new QueryClient({
    defaultOptions: {
      queries: { gcTime: Number.POSITIVE_INFINITY, networkMode: 'always' },
      mutations: { networkMode: 'always' },
    },
  });
  // The library gathers all options of a query for each reading. A tick reads hundreds, which takes a tenth of the time so.
  cache.getQueryData = (key) => cache.getQueryCache().get(hashKey(key))?.state.data as never;
  return cache;
};
