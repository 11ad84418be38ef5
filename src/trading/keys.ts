import { cacheKey } from '../model/cache/cacheKey';

/** The three highest open interests of one side: trading symbol to 1, 2 or 3. */
export const oiTopRanksKey = (underlying: string, expiry: string, type: 'CE' | 'PE') =>
  cacheKey<Record<string, 1 | 2 | 3>>()('instruments', 'oi_top_ranks', underlying, expiry, type);
