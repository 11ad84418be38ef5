import type { PositionsFormat } from '../positions/format';
import type { Fill, StreamFormat } from './format';

/** The broker's positions after a fill, as the broker itself will tell them soon. */
export const withFill = (
  body: unknown,
  fill: Fill,
  { rowsOf, withRows }: Pick<PositionsFormat, 'rowsOf' | 'withRows'>,
  { isPositionOf, positionAfter }: StreamFormat,
): unknown => {
  const rows = [...(rowsOf(body) ?? [])];
  const place = rows.findIndex((row) => isPositionOf(row, fill));
  rows[place < 0 ? rows.length : place] = positionAfter(fill, rows[place]);
  return withRows(body, rows);
};

/** The trade book with the fill in it. */
export const withTrade = (
  body: unknown,
  fill: Fill,
  { tradeBook: { rowsOf, withRows }, isReplacedBy }: StreamFormat,
): unknown => {
  const rows = rowsOf(body) ?? [];
  const isKnown = rows.some((row) => isReplacedBy(row, fill));
  return withRows(
    body,
    isKnown ? rows.map((row) => (isReplacedBy(row, fill) ? fill.row : row)) : [...rows, fill.row],
  );
};
