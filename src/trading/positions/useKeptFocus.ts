import { popoverClasses } from '@mui/material/Popover';
import type { GridApi } from 'ag-grid-community';
import { type RefObject, useEffect, useRef, useState } from 'react';
import type { TradingSymbol } from '../../model';
import { shownRows } from '../grid/gaps';

/**
 * The cell that had the keyboard focus last. The grid only remembers its row number, which the next fill gives to
 * another position, but the cell stays with its own.
 */
export const useLastFocusedCell = (area: RefObject<HTMLElement | null>): RefObject<HTMLElement | null> => {
  const cell = useRef<HTMLElement>(null);
  useEffect(() => {
    const element = area.current;
    const remember = ({ target }: FocusEvent) => {
      cell.current = (target as Element).closest('.ag-cell');
    };
    element?.addEventListener('focusin', remember);
    return () => element?.removeEventListener('focusin', remember);
  }, [area]);
  return cell;
};

export const rowIdOf = (cell: Element): string => cell.closest('.ag-row')?.getAttribute('row-id') ?? '';

/** By this time the broker has carried out the exit, or refused it. */
const EXITING_FOR_MS = 5000;

/**
 * When the trader has closed the last row by a key, the row above gets the focus, in the same column, so that he can
 * close one position after the other without the mouse. It gets none if he is typing or has clicked elsewhere by then,
 * nor if a stop loss or a rule has closed the row: his next key is meant for that row. Answers a function that has to
 * be told which position a key closes.
 */
export const useKeptFocus = (
  api: GridApi | null,
  area: RefObject<HTMLElement | null>,
): ((tradingSymbol: TradingSymbol) => void) => {
  const focused = useLastFocusedCell(area);
  const closedByKey = useRef({ tradingSymbol: '', at: 0 });
  const [heir, setHeir] = useState<{ column: string }>();

  // A click into the chain selects a cell there but leaves the focus here, and the next F1 is meant for the chain.
  useEffect(() => {
    const forget = ({ target }: PointerEvent) => {
      const place = target as Element;
      if (!area.current?.contains(place) && !place.closest(`.${popoverClasses.root}`)) focused.current = null;
    };
    document.addEventListener('pointerdown', forget);
    return () => document.removeEventListener('pointerdown', forget);
  }, [area, focused]);

  useEffect(() => {
    if (!api) return;
    let rows = shownRows(api);
    api.addEventListener('modelUpdated', () => {
      const before = rows;
      rows = shownRows(api);
      const cell = focused.current;
      const last = before.at(-1);
      if (!cell || rows.length >= before.length || rowIdOf(cell) !== last?.id) return;
      const { tradingSymbol, at } = closedByKey.current;
      if (last.data.tradingSymbol !== tradingSymbol || performance.now() - at > EXITING_FOR_MS) return;
      if (!rows.includes(last)) setHeir({ column: cell.getAttribute('col-id') ?? 'actions' });
    });
  }, [api, focused]);

  // The focus waits until the row has left the page: a field that lost it earlier would save what is half typed.
  useEffect(() => {
    if (!api || !heir || document.activeElement !== document.body) return;
    const last = shownRows(api).at(-1)?.rowIndex;
    if (last != null) api.setFocusedCell(last, heir.column);
  }, [api, heir]);

  return (tradingSymbol) => {
    closedByKey.current = { tradingSymbol, at: performance.now() };
  };
};
