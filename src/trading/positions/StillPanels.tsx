import { type RefObject, useLayoutEffect } from 'react';
import { usePointedAt } from '../../ui/page';

const hasRows = (panel: HTMLElement): boolean => panel.querySelector('.ag-row') !== null;

/** Also of those that are still to come. */
const topOfRows = (panel: HTMLElement): number =>
  panel.querySelector('.ag-grid-scrolling-rows')!.getBoundingClientRect().top;

/** Keeps a panel's height and answers it. Its rows may grow over the head of the next panel, but not over rows there. */
const holdPanel = (panel: HTMLElement, next: HTMLElement): string => {
  const grid = panel.querySelector<HTMLElement>('.ag-grid-viewport')!;
  const { top, bottom } = grid.getBoundingClientRect();
  const edge = panel.getBoundingClientRect().bottom - bottom;
  grid.style.maxHeight = `${Math.floor(topOfRows(next) - edge - top)}px`;
  grid.dataset.isHeld = 'true';
  return `${panel.offsetHeight}px`;
};

const releasePanel = (panel: HTMLElement): void => {
  panel.style.zIndex = '';
  const grid = panel.querySelector<HTMLElement>('.ag-grid-viewport');
  if (!grid) return;
  grid.style.maxHeight = '';
  delete grid.dataset.isHeld;
};

/**
 * While the pointer is over the rows of one panel, those of the panels below keep their places as well. A panel that
 * grows covers the head of the next one, but none of its rows: what does not fit is scrolled to.
 */
export const StillPanels = ({ area }: { area: RefObject<HTMLElement | null> }) => {
  const isPointedAt = usePointedAt('.ag-row');
  useLayoutEffect(() => {
    if (!isPointedAt) return;
    const frame = area.current!;
    const panels = [...frame.children] as HTMLElement[];
    const heights = panels.map(() => 'auto');
    const hold = () => {
      panels.forEach((panel, place) => {
        // Where no rows stand below, none can be pushed down or covered.
        if (heights[place] === 'auto' && panels.slice(place + 1).some(hasRows))
          heights[place] = holdPanel(panel, panels[place + 1]!);
      });
      frame.style.gridTemplateRows = heights.join(' ');
    };
    panels.forEach((panel, place) => {
      panel.style.zIndex = String(panels.length - place);
    });
    hold();
    // The first rows of a panel may come later.
    const observer = new ResizeObserver(hold);
    for (const changing of [frame, ...frame.querySelectorAll('.ag-grid-scrolling-container')])
      observer.observe(changing);
    return () => {
      observer.disconnect();
      frame.style.gridTemplateRows = '';
      panels.forEach(releasePanel);
    };
  }, [area, isPointedAt]);
  return null;
};
