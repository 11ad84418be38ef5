import type { GridApi } from 'ag-grid-community';
import { type RefObject, useEffect, useEffectEvent, useRef } from 'react';
import { useWhenChanged } from '../../model/page';

/**
 * When the last row goes with the keyboard on it, the row above takes over, in the same column. So one position after
 * the other can be closed without a hand on the mouse. Whoever types elsewhere by then is left alone.
 */
export const useKeptFocus = (
  api: GridApi | null,
  area: RefObject<HTMLElement | null>,
  rowCount: number,
): void => {
  const focused = useRef<{ rowIndex: number | null; column: string }>(undefined);
  useEffect(() => {
    api?.addEventListener('cellFocused', ({ rowIndex, column }) => {
      if (column)
        focused.current = { rowIndex, column: typeof column === 'string' ? column : column.getColId() };
    });
  }, [api]);

  const before = useRef(rowCount);
  const follow = useEffectEvent(() => {
    const last = rowCount - 1;
    const wasLast = focused.current?.rowIndex === before.current - 1;
    const hasShrunk = rowCount < before.current;
    before.current = rowCount;
    if (!api || !focused.current || !wasLast || !hasShrunk || last < 0) return;
    const holder = document.activeElement;
    if (holder === document.body || area.current?.contains(holder)) {
      api.setFocusedCell(last, focused.current.column);
    }
  });
  // The number of rows is what it follows.
  useWhenChanged([rowCount], () => follow());
};
