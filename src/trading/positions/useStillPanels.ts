import { type RefObject, useLayoutEffect } from 'react';
import { usePointedAt } from '../../ui/page';

const rowsOf = (panel: HTMLElement) => panel.querySelector<HTMLElement>('.ag-grid-viewport');

/** How tall the rows of a panel may grow before they reach those of the panels below. */
const roomOf = (panel: HTMLElement, below: HTMLElement[]): number => {
  const rows = rowsOf(panel)?.getBoundingClientRect();
  if (!rows) return Number.POSITIVE_INFINITY;
  const firstRows = below.flatMap(
    (other) => other.querySelector('.ag-row')?.getBoundingClientRect().top ?? [],
  );
  const edge = panel.getBoundingClientRect().bottom - rows.bottom;
  return Math.floor(Math.min(...firstRows) - edge - rows.top);
};

const limitRows = (panel: HTMLElement, maxHeight: string): void => {
  const rows = rowsOf(panel);
  if (rows) Object.assign(rows.style, { maxHeight, overflowY: maxHeight && 'auto' });
};

/**
 * While the pointer is over the rows of one panel, those of the panels below keep their places as well. A panel that
 * grows covers the head of the next one, but none of its rows: what does not fit is scrolled to.
 */
export const useStillPanels = (area: RefObject<HTMLElement | null>): void => {
  const isPointedAt = usePointedAt('.ag-row');
  useLayoutEffect(() => {
    if (!isPointedAt) return;
    const frame = area.current!;
    const panels = [...frame.children] as HTMLElement[];
    const rooms = panels.map((panel, place) => roomOf(panel, panels.slice(place + 1)));
    frame.style.gridTemplateRows = panels.map(({ offsetHeight }) => `${offsetHeight}px`).join(' ');
    panels.forEach((panel, place) => {
      panel.style.zIndex = String(panels.length - place);
      limitRows(panel, Number.isFinite(rooms[place]) ? `${rooms[place]}px` : '');
    });
    return () => {
      frame.style.gridTemplateRows = '';
      for (const panel of panels) {
        panel.style.zIndex = '';
        limitRows(panel, '');
      }
    };
  }, [area, isPointedAt]);
};
