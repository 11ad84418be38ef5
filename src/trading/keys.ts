import { cacheKey } from '../model/cache/cacheKey';
import type { MovedStrike } from '../orderupdates/records';

/** The three highest open interests of one side: trading symbol to 1, 2 or 3. */
export const oiTopRanksKey = (underlying: string, expiry: string, type: 'CE' | 'PE') =>
  cacheKey<Record<string, 1 | 2 | 3>>()('instruments', 'oi_top_ranks', underlying, expiry, type);

/** MTM of chosen instruments of one account. */
export const instrumentsMtmKey = (accountId: number, ids: string) =>
  cacheKey<{ data: number }>()('mtm', accountId, ids);

export const movedStrikeKey = (tradingSymbol: string) => cacheKey<MovedStrike>()('moveTo', tradingSymbol);
