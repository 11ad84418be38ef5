import { focusManager, QueryClient } from '@tanstack/react-query';

/**
 * The page's one cache. Its entries stay for good: most are prices, accounts and rules that only code reads at
 * the moment it needs them, and by itself the cache drops what no screen shows after five minutes, however often
 * it is written. Calls are made whatever the browser thinks of the network: held back until it is "online" again,
 * an order could go out minutes after it was meant. Nor does a call that has failed wait with its next attempt until
 * the trader opens a minimised window.
 */
export const createQueryCache = (): QueryClient => {
  focusManager.setFocused(true);
  return new QueryClient({
    defaultOptions: {
      queries: { gcTime: Number.POSITIVE_INFINITY, networkMode: 'always' },
      mutations: { networkMode: 'always' },
    },
  });
};
