import type { InstrumentId } from '../model';
import { cacheKey } from '../model/cacheKey';
import type {
  AccountFunds,
  InstrumentsValueSummary,
  MovedStrike,
  NormalizedOrder,
  PositionValueSummary,
} from './records';

/** Open paper limit order per instrument; the rules fill it when the price crosses its limit. */
export const limitOrderKey = (instrumentId: InstrumentId) =>
  cacheKey<NormalizedOrder>()('LIMIT', String(instrumentId));

/** The three highest open interests of one side: trading symbol to 1, 2 or 3. */
export const oiTopRanksKey = (underlying: string, expiry: string, type: 'CE' | 'PE') =>
  cacheKey<Record<string, 1 | 2 | 3>>()('instruments', 'oi_top_ranks', underlying, expiry, type);

export const positionValueKey = cacheKey<PositionValueSummary>()('positionValue');

export const underlyingPositionValueKey = (underlying: string) =>
  cacheKey<PositionValueSummary>()('positionValue', underlying);

/** `ids` are the instrument ids joined by ",". */
export const instrumentsPositionValueKey = (accountId: number, ids: string) =>
  cacheKey<InstrumentsValueSummary>()('positionValue', accountId, ids);

/** MTM of chosen instruments of one account. */
export const instrumentsMtmKey = (accountId: number, ids: string) =>
  cacheKey<{ data: number }>()('mtm', accountId, ids);

export const balanceKey = (accountId: number) =>
  cacheKey<AccountFunds>()('xts', 'interactive', 'balance', accountId);

export const tradeBookKey = (accountId: number) =>
  cacheKey<{ data: unknown }>()('xts', 'interactive', 'tradebook', accountId);

/** True while an exit of all positions runs or cools down. */
export const isExitTriggredKey = cacheKey<boolean>()('isExitTriggred');

export const movedStrikeKey = (tradingSymbol: string) => cacheKey<MovedStrike>()('moveTo', tradingSymbol);
