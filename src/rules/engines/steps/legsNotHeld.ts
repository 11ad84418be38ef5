import type { OrderLeg } from '../../../execution';
import type { PositionsStoryRow, TradingSymbol } from '../../../model';

type Held = Pick<PositionsStoryRow, 'tradingSymbol' | 'netQuantity'>;

/** The options that the closing orders would open the other way round. */
export const legsNotHeld = (closing: readonly OrderLeg[], positions: readonly Held[]): TradingSymbol[] => {
  const expected = new Map<TradingSymbol, number>();
  for (const { tradingSymbol, action, netQuantity } of closing) {
    const size = action === 'SELL' ? netQuantity : -netQuantity;
    expected.set(tradingSymbol, (expected.get(tradingSymbol) ?? 0) + size);
  }
  return [...expected].flatMap(([symbol, size]) => {
    const held = positions.find(({ tradingSymbol }) => tradingSymbol === symbol)?.netQuantity ?? 0;
    return held * Math.sign(size) < Math.abs(size) ? symbol : [];
  });
};
