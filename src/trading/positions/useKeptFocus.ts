import { popoverClasses } from '@mui/material/Popover';
import type { GridApi } from 'ag-grid-community';
import { type RefObject, useEffect, useRef, useState } from 'react';
import type { TradingSymbol } from '../../model';
import { shownRows } from '../grid/gaps';

/** The grid knows its focus by row number, which the next fill gives to another position. A cell stays with its own. */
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

/** By then the broker has carried out the exit, or refused it. */
const EXITING_FOR_MS = 5000;

/**
 * When he has closed the last row by the keyboard, the row above takes over, in the same column. So one position after the
 * other can be closed without a hand on the mouse. Whoever types or has clicked elsewhere by then is left alone, and so is
 * he whose row a stop loss or a rule has closed: his next key is meant for that. Answers a function that is to be told which
 * position a key closes.
 */
export const useKeptFocus = (
  api: GridApi | null,
  area: RefObject<HTMLElement | null>,
): ((tradingSymbol: TradingSymbol) => void) => {
  const focused = useLastFocusedCell(area);
  const closedByKey = useRef({ tradingSymbol: '', at: 0 });
  const [heir, setHeir] = useState<{ column: string }>();

  // A cell of the chain is selected without taking the keyboard, and the next F1 is meant for it.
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

  // Only when the row is off the page: a field in it that lost the keyboard would save what is half typed.
  useEffect(() => {
    if (!api || !heir || document.activeElement !== document.body) return;
    const last = shownRows(api).at(-1)?.rowIndex;
    if (last != null) api.setFocusedCell(last, heir.column);
  }, [api, heir]);

  return (tradingSymbol) => {
    closedByKey.current = { tradingSymbol, at: performance.now() };
  };
};
