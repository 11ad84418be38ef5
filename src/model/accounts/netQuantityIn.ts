import type { PositionsStoryRow, TradingSymbol } from '../records';

/** What these rows show of an option, in units: negative where it is sold, 0 where they lack it. */
export const netQuantityIn = (
  rows: readonly Pick<PositionsStoryRow, 'tradingSymbol' | 'netQuantity'>[] | undefined,
  option: TradingSymbol,
): number => rows?.find(({ tradingSymbol }) => tradingSymbol === option)?.netQuantity ?? 0;
