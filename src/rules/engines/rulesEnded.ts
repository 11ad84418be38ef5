import type { QueryClient } from '@tanstack/react-query';
import { perPage } from '../../model';

const last = perPage(() => ({ endedAt: Number.NEGATIVE_INFINITY }));

/** An exit of everything, or the trader, has ended all rules that place orders. */
export const noteRulesEnded = (cache: QueryClient): void => {
  last(cache).endedAt = performance.now();
};

export const haveRulesEnded = (cache: QueryClient, since: number): boolean => last(cache).endedAt >= since;
