import type { OrderLeg } from '../../execution';
import {
  atStrike,
  InstrumentIntervals,
  isoToXtsTradingSymbolData,
  type NavInsData,
  type PositionsStoryRow,
} from '../../model';
import { Direction } from '../records';

/**
 * The legs that roll the open positions of one strike to the next: for each position, one leg closes it and the next
 * opens it again. Only positions of the selected contract roll. A plain function, despite its name.
 */
export const useUpdatedStraddle = (
  direction: Direction,
  strike: string,
  rows: readonly PositionsStoryRow[] | null | undefined,
  instrument: string,
  { instrumentName, instrumentExpiry }: Pick<NavInsData, 'instrumentName' | 'instrumentExpiry'>,
  derivativeType?: string,
  shiftingPoints?: number,
): OrderLeg[] => {
  const expiry = isoToXtsTradingSymbolData(instrumentExpiry ?? '');
  const rolling = (rows ?? []).filter(
    (row) =>
      row.strikePrice === strike &&
      row.netQuantity !== 0 &&
      row.instrument === instrument &&
      row.instrument === instrumentName &&
      row.expiry === expiry &&
      (!derivativeType || row.derivativeType === derivativeType),
  );
  return rolling.flatMap((row) => {
    const shift = shiftingPoints || InstrumentIntervals[row.instrument] || 50;
    const from = Number(strike);
    const to = direction === Direction.UP ? from + shift : from - shift;
    const [close, open] = row.netQuantity > 0 ? (['SELL', 'BUY'] as const) : (['BUY', 'SELL'] as const);
    const { netQuantity, tradingSymbol } = row;
    return [
      { action: close, netQuantity, tradingSymbol, isExit: true },
      { action: open, netQuantity, tradingSymbol: atStrike(tradingSymbol, to) },
    ];
  });
};
