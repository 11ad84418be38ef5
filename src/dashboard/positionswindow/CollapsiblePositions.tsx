import { memo, useEffect, useRef, useState } from 'react';
import { inShownOrder, type PositionRow, twoDecimals } from './figures';
import type { ReconcileResult } from './mismatches';
import { getColor, getPnlColor } from './tones';

/** "05JUN2026" as "05 Jun". */
const dayAndMonth = (expiry = ''): string =>
  expiry && `${expiry.slice(0, 2)} ${expiry.charAt(2)}${expiry.slice(3, 5).toLowerCase()}`;

interface PositionLineProps {
  row: PositionRow;
  isOutOfLine: boolean;
  hidesPnl: boolean;
}

const PositionLine = memo(({ row, isOutOfLine, hidesPnl }: PositionLineProps) => (
  <tr className={isOutOfLine ? 'outOfLine' : undefined}>
    <td>{row.instrument}</td>
    <td>{dayAndMonth(row.expiry)}</td>
    <td className={getColor(row.derivativeType)}>{row.strikePrice}</td>
    <td className={getColor(row.derivativeType)}>{row.derivativeType}</td>
    <td>{row.netQuantity}</td>
    <td>{twoDecimals(row.ltp)}</td>
    <td>{`₹${twoDecimals(row.netQuantity < 0 ? row.avgSellPrice : row.avgBuyPrice)}`}</td>
    <td className={hidesPnl ? undefined : getPnlColor(row.pnl)}>
      {hidesPnl ? 'Hide' : twoDecimals(row.pnl)}
    </td>
  </tr>
));

const sides = {
  sold: { word: 'Sell', nothing: 'No Sold Positions Found' },
  bought: { word: 'Buy', nothing: 'No Bought Positions Found' },
};

const columnSecondaryWidths = [12, 14, 11, 8, 12, 12, 14, 17];

const SideHead = memo(({ word }: { word: string }) => (
  <thead>
    <tr>
      {['Instrument', 'Expiry', 'Strike', 'Type', `${word} Qty`, 'LTP', `${word} Avg`, 'P&L'].map(
        (title, place) => (
          <th key={title} style={{ width: `${columnSecondaryWidths[place]}%` }}>
            {title}
          </th>
        ),
      )}
    </tr>
  </thead>
));

interface CollapsiblePositionsProps {
  positions: readonly PositionRow[];
  isUnread?: boolean;
  mismatches: ReconcileResult;
  hidesPnl: boolean;
}

const SideTables = ({ positions, isUnread, mismatches, hidesPnl }: CollapsiblePositionsProps) => {
  const outOfLine = new Set(Array.isArray(mismatches) ? mismatches.map((leg) => leg.tradingSymbol) : []);
  const table = (side: keyof typeof sides, sign: number) => {
    const rows = inShownOrder(positions.filter((row) => Math.sign(row?.netQuantity) === sign));
    return (
      <table className={side}>
        <SideHead word={sides[side].word} />
        <tbody>
          {rows.map((row) => (
            <PositionLine
              key={row.tradingSymbol}
              row={row}
              isOutOfLine={outOfLine.has(row.tradingSymbol)}
              hidesPnl={hidesPnl}
            />
          ))}
          {rows.length === 0 && (
            <tr>
              <td colSpan={8} className="nothing">
                {isUnread ? 'The positions have not been read yet' : sides[side].nothing}
              </td>
            </tr>
          )}
        </tbody>
      </table>
    );
  };
  return (
    <>
      {table('sold', -1)}
      {table('bought', 1)}
    </>
  );
};

/** While the tables are scrolled far out of sight, they follow no prices. */
const SideTablesInSight = memo<CollapsiblePositionsProps & { isOutOfSight: boolean }>(
  SideTables,
  (before, after) =>
    after.isOutOfSight &&
    before.hidesPnl === after.hidesPnl &&
    before.positions.length === after.positions.length,
);

/** The open positions of one account: the sold ones on the left, the bought ones on the right. */
export const CollapsiblePositions = memo((props: CollapsiblePositionsProps) => {
  const frame = useRef<HTMLDivElement>(null);
  const [isOutOfSight, setIsOutOfSight] = useState(false);
  useEffect(() => {
    const follow = (event: Event) =>
      setIsOutOfSight((event as ContentVisibilityAutoStateChangeEvent).skipped);
    frame.current?.addEventListener('contentvisibilityautostatechange', follow);
  }, []);
  return (
    <div className="positions" ref={frame}>
      <SideTablesInSight {...props} isOutOfSight={isOutOfSight} />
    </div>
  );
});
