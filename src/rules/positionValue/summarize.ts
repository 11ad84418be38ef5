import type { OptionType, PositionsStoryRow } from '../../model';
import type { InstrumentsValueSummary, PositionValueSummary } from '../records';

type NetValues = Pick<PositionValueSummary, 'netValue' | 'netValueCE' | 'netValuePE'>;

interface HeldOption {
  netQuantity: number;
  derivativeType: OptionType;
}

type TradedOption = HeldOption &
  Pick<PositionsStoryRow, 'avgBuyPrice' | 'avgSellPrice' | 'closedBuyQuantity' | 'closedSellQuantity'>;

/** One figure for all rows, and the parts of its calls and its puts. */
const sumByType = <Row extends { derivativeType: OptionType }>(
  rows: readonly Row[],
  figureOf: (row: Row) => number,
): { all: number; calls: number; puts: number } => {
  const sums = { all: 0, calls: 0, puts: 0 };
  for (const row of rows) {
    // A row without a price or a quantity counts as 0.
    const value = figureOf(row) || 0;
    sums.all += value;
    if (row.derivativeType === 'CE') sums.calls += value;
    else sums.puts += value;
  }
  return sums;
};

/** What the open positions are worth at market prices, as a seller counts: sold legs add, bought legs subtract. */
export const sumNetValues = <Row extends HeldOption>(
  rows: readonly Row[],
  priceOf: (row: Row) => number | undefined,
): NetValues => {
  const { all, calls, puts } = sumByType(rows, (row) =>
    row.netQuantity === 0 ? 0 : -row.netQuantity * (priceOf(row) ?? 0),
  );
  return { netValue: all, netValueCE: calls, netValuePE: puts };
};

const boughtValue = ({ avgBuyPrice, closedBuyQuantity }: TradedOption): number =>
  avgBuyPrice * closedBuyQuantity || 0;

const soldValue = ({ avgSellPrice, closedSellQuantity }: TradedOption): number =>
  avgSellPrice * closedSellQuantity || 0;

/** Net values and turnover. */
export const summarizeInstruments = <Row extends TradedOption>(
  rows: readonly Row[],
  priceOf: (row: Row) => number | undefined,
): InstrumentsValueSummary => {
  const turnOverValueSell = rows.reduce((sum, row) => sum + soldValue(row), 0);
  const turnOverValueBuy = rows.reduce((sum, row) => sum + boughtValue(row), 0);
  return {
    ...sumNetValues(rows, priceOf),
    turnOverValueSell,
    turnOverValueBuy,
    turnOverValue: turnOverValueSell + turnOverValueBuy,
  };
};

/** What the sales have brought less what the purchases have cost; for a closed position its profit. */
const bookedValue = (row: TradedOption): number =>
  row.netQuantity === 0
    ? (row.avgSellPrice - row.avgBuyPrice) * Math.min(row.closedSellQuantity, row.closedBuyQuantity)
    : soldValue(row) - boughtValue(row);

/** Net values, turnover and booked value. */
export const summarizePositions = <Row extends TradedOption>(
  rows: readonly Row[],
  priceOf: (row: Row) => number | undefined,
): PositionValueSummary => {
  const booked = sumByType(rows, bookedValue);
  return {
    ...summarizeInstruments(rows, priceOf),
    avgPosValue: booked.all,
    avgPosValueCE: booked.calls,
    avgPosValuePE: booked.puts,
  };
};
