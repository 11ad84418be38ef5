import { type RefObject, useEffect } from 'react';
import { noteMoved, usePointedRow } from '../grid/gaps';

const gridOf = (panel: HTMLElement) => panel.querySelector<HTMLElement>('.ag-grid-viewport');

/** Its rows may grow over the head of the next panel, but not over rows there, nor over where the first will come. */
const holdPanel = (panel: HTMLElement, next: HTMLElement | undefined): void => {
  const grid = gridOf(panel);
  const rowsBelow = next?.querySelector('.ag-grid-scrolling-rows');
  if (!grid || !rowsBelow) return;
  const { top, bottom } = grid.getBoundingClientRect();
  const edge = panel.getBoundingClientRect().bottom - bottom;
  grid.style.maxHeight = `${Math.floor(rowsBelow.getBoundingClientRect().top - edge - top)}px`;
  grid.dataset.isHeld = 'true';
};

const releasePanel = (panel: HTMLElement): void => {
  panel.style.zIndex = '';
  const grid = gridOf(panel);
  if (!grid) return;
  grid.style.maxHeight = '';
  delete grid.dataset.isHeld;
};

/**
 * While the pointer is over the rows of one panel, those of the others keep their places as well. A panel that grows
 * covers the head of the next one, but none of its rows: what does not fit is scrolled to. Once the pointer rests, its own
 * panel and those below get the room that they need.
 */
export const StillPanels = ({ area }: { area: RefObject<HTMLElement | null> }) => {
  const pointed = usePointedRow();
  useEffect(() => {
    const frame = area.current!;
    const panels = [...frame.children] as HTMLElement[];
    const heights = () => getComputedStyle(frame).gridTemplateRows;
    if (pointed === 'away') {
      frame.style.gridTemplateRows = '';
      return panels.forEach(releasePanel);
    }
    const restsIn = panels.findIndex((panel) => pointed instanceof Element && panel.contains(pointed));
    if (restsIn >= 0) {
      const before = heights();
      // None gets lower: a page that is scrolled to its end would move.
      const room = (height: string, place: number) => (place < restsIn ? height : `minmax(${height}, auto)`);
      frame.style.gridTemplateRows = heights().split(' ').map(room).join(' ');
      panels.slice(restsIn).forEach(releasePanel);
      if (heights() !== before) noteMoved(pointed as Element);
    }
    frame.style.gridTemplateRows = heights();
    panels.forEach((panel, place) => {
      panel.style.zIndex = String(panels.length - place);
      holdPanel(panel, panels[place + 1]);
    });
  }, [area, pointed]);
  return null;
};
