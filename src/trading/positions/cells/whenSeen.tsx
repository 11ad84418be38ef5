import { type ComponentType, useEffect, useState } from 'react';
import type { PositionGridRow } from '../../records';

export interface PositionCellProps {
  data: PositionGridRow;
}

/** Hears whether its row is on the screen. */
type RowListener = (isSeen: boolean) => void;

const listeners = new Map<Element, Set<RowListener>>();

let watcher: IntersectionObserver | undefined;

const follow = (row: Element, listener: RowListener): (() => void) => {
  watcher ??= new IntersectionObserver(
    (rows) => {
      for (const { target, isIntersecting } of rows) {
        for (const tell of listeners.get(target) ?? []) tell(isIntersecting);
      }
    },
    // Rows that are about to come into view are drawn before they do.
    { rootMargin: '200px' },
  );
  const known = listeners.get(row) ?? new Set();
  listeners.set(row, known.add(listener));
  // Asked anew, it answers also for a row that it knows.
  watcher.unobserve(row);
  watcher.observe(row);
  return () => {
    known.delete(listener);
    if (known.size > 0) return;
    listeners.delete(row);
    watcher?.unobserve(row);
  };
};

/**
 * A cell that is there while its row is on the screen. The grids are as tall as their rows, and with sixty positions
 * most prices would move where nobody sees them.
 */
export const whenSeen =
  (Cell: ComponentType<PositionCellProps>) =>
  ({ data, eGridCell }: PositionCellProps & { eGridCell: HTMLElement }) => {
    const [isSeen, setIsSeen] = useState(false);
    useEffect(() => follow(eGridCell.closest('.ag-row')!, setIsSeen), [eGridCell]);
    return isSeen && <Cell data={data} />;
  };
