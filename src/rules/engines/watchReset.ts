import type { QueryClient } from '@tanstack/react-query';
import { isResetRulesKey } from '../keys';

/** Watches for a reset of all rules while the caller waits with a rule in hand. `end` answers whether there was one. */
export const watchReset = (cache: QueryClient): { end: () => boolean } => {
  let wasReset = false;
  const stop = cache.getQueryCache().subscribe(({ type, query }) => {
    if (type === 'updated' && query.queryKey[0] === isResetRulesKey[0] && query.state.data) wasReset = true;
  });
  return {
    end: () => {
      stop();
      return wasReset;
    },
  };
};
