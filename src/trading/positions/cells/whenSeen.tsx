import { type ComponentType, useEffect, useState } from 'react';
import type { PositionGridRow } from '../../records';

export interface PositionCellProps {
  data: PositionGridRow;
}

interface WatchedRow {
  isSeen: boolean;
  /** The cells that are told when the row comes into view or leaves it. */
  cells: Set<(isSeen: boolean) => void>;
}

const watched = new Map<HTMLElement, WatchedRow>();

let watcher: IntersectionObserver | undefined;

const watch = (element: HTMLElement): WatchedRow => {
  const row = { isSeen: false, cells: new Set<(isSeen: boolean) => void>() };
  watched.set(element, row);
  watcher ??= new IntersectionObserver(
    (changes) => {
      for (const { target, isIntersecting } of changes) {
        const element = target as HTMLElement;
        const changed = watched.get(element);
        if (!changed) continue;
        changed.isSeen = isIntersecting;
        // The browser does not draw the row either, unless it has the keyboard focus.
        const isLeftOut = !isIntersecting && !element.contains(document.activeElement);
        element.style.contentVisibility = isLeftOut ? 'hidden' : '';
        for (const tell of changed.cells) tell(isIntersecting);
      }
    },
    // Rows that are about to come into view are drawn before they do.
    { rootMargin: '200px' },
  );
  watcher.observe(element);
  return row;
};

const follow = (element: HTMLElement, tell: (isSeen: boolean) => void): (() => void) => {
  const row = watched.get(element) ?? watch(element);
  row.cells.add(tell);
  tell(row.isSeen);
  return () => {
    row.cells.delete(tell);
    if (row.cells.size > 0) return;
    watched.delete(element);
    watcher?.unobserve(element);
    element.style.contentVisibility = '';
  };
};

/**
 * Makes a cell that exists only while its row is on the screen. The grids are as tall as their rows, and with sixty
 * positions most prices would move where nobody sees them.
 */
export const whenSeen =
  (Cell: ComponentType<PositionCellProps>) =>
  ({ data, eGridCell }: PositionCellProps & { eGridCell: HTMLElement }) => {
    const [isSeen, setIsSeen] = useState(false);
    useEffect(() => follow(eGridCell.closest<HTMLElement>('.ag-row')!, setIsSeen), [eGridCell]);
    return isSeen && <Cell data={data} />;
  };
