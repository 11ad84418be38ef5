import { type RefObject, useLayoutEffect } from 'react';
import { usePointedAt } from '../../ui/page';

/** After so long without a move no hand is on its way to anything. */
const AT_REST_MS = 5000;

const gridOf = (panel: HTMLElement) => panel.querySelector<HTMLElement>('.ag-grid-viewport');

/** Keeps a panel's height and answers it. Its rows may grow over the head of the next panel, but not over rows there. */
const holdPanel = (panel: HTMLElement, next: HTMLElement): string => {
  const grid = gridOf(panel)!;
  const { top, bottom } = grid.getBoundingClientRect();
  const edge = panel.getBoundingClientRect().bottom - bottom;
  const rowsBelow = next.querySelector('.ag-grid-scrolling-rows')!.getBoundingClientRect();
  grid.style.maxHeight = `${Math.floor(rowsBelow.top - edge - top)}px`;
  grid.dataset.isHeld = 'true';
  return `${panel.offsetHeight}px`;
};

const releasePanel = (panel: HTMLElement): string => {
  const grid = gridOf(panel);
  if (grid) {
    grid.style.maxHeight = '';
    delete grid.dataset.isHeld;
  }
  return 'auto';
};

const isCut = (panel: HTMLElement): boolean => {
  const grid = gridOf(panel);
  return grid?.dataset.isHeld === 'true' && grid.scrollHeight > grid.clientHeight;
};

/** Answers what ends it. */
const keepStill = (frame: HTMLElement): (() => void) => {
  const panels = [...frame.children] as HTMLElement[];
  const heights = panels.map(() => 'auto');
  const holdAbove = (pointed: number) => {
    panels.forEach((panel, place) => {
      const isHeld = place < pointed;
      if (isHeld !== (heights[place] === 'auto')) return;
      heights[place] = isHeld ? holdPanel(panel, panels[place + 1]!) : releasePanel(panel);
    });
    frame.style.gridTemplateRows = heights.join(' ');
  };
  const follow = () => {
    const pointed = panels.findIndex((panel) => panel.querySelector('.ag-row:hover'));
    if (pointed >= 0) holdAbove(pointed);
  };
  const makeRoom = () => {
    const row = frame.querySelector('.ag-row:hover');
    if (!row || !panels.some(isCut)) return;
    const { top } = row.getBoundingClientRect();
    // The page may have nothing left to scroll.
    frame.style.paddingBottom = '100vh';
    holdAbove(0);
    follow();
    window.scrollBy({ top: row.getBoundingClientRect().top - top, behavior: 'instant' });
  };

  let resting = setInterval(makeRoom, AT_REST_MS);
  const listening = new AbortController();
  const onMove = () => {
    clearInterval(resting);
    resting = setInterval(makeRoom, AT_REST_MS);
  };
  frame.addEventListener('pointerover', follow, { signal: listening.signal });
  frame.addEventListener('pointermove', onMove, { signal: listening.signal });
  panels.forEach((panel, place) => {
    panel.style.zIndex = String(panels.length - place);
  });
  follow();
  return () => {
    clearInterval(resting);
    listening.abort();
    holdAbove(0);
    frame.style.gridTemplateRows = '';
    // Without it the page would scroll back, under a hand that may be at the option chain by now.
    if (scrollY === 0) frame.style.paddingBottom = '';
    for (const panel of panels) panel.style.zIndex = '';
  };
};

/**
 * While the pointer is over the rows of one panel, none above pushes them down. One that grows covers the head of the next
 * panel, but none of its rows. What does not fit shows once the pointer goes there, or rests: then the page scrolls by as much
 * as the rows above need, and the pointer stays over its own.
 */
export const StillPanels = ({ area }: { area: RefObject<HTMLElement | null> }) => {
  const isPointedAt = usePointedAt('.ag-row');
  useLayoutEffect(() => (isPointedAt ? keepStill(area.current!) : undefined), [area, isPointedAt]);
  return null;
};
