import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import { usePointedAt } from '../../ui/page';
import { outOfSight } from '../grid/gaps';

const release = ({ style }: HTMLElement): void => {
  style.minHeight = '';
  style.maxHeight = '';
  style.paddingBottom = '';
};

/** Keeps a grid from shrinking, and lets new rows fill the free room at its end. */
const hold = (grid: HTMLElement): void => {
  release(grid);
  grid.style.minHeight = `${grid.offsetHeight}px`;
  grid.style.paddingBottom = '0';
};

const hasGrown = (grid: HTMLElement): boolean => grid.offsetHeight > Number.parseFloat(grid.style.minHeight);

/** Says in the title of a panel how many positions it has no room for. */
const tellCutOff = (grid: HTMLElement): void => {
  const { bottom } = grid.getBoundingClientRect();
  let cutOff = 0;
  for (const row of grid.querySelectorAll('.ag-row')) {
    if (row.getBoundingClientRect().bottom <= bottom + 1) continue;
    outOfSight.add(row.getAttribute('row-id')!);
    if (!row.matches('.ag-full-width-row')) cutOff += 1;
  }
  const { dataset } = grid.closest('section')?.querySelector<HTMLElement>('h6') ?? {};
  if (!dataset) return;
  if (cutOff) dataset.cutOff = `${cutOff} more below`;
  else delete dataset.cutOff;
};

/** After this time, a pointer that is over a row is not on its way to another panel. */
const AT_REST_MS = 1000;

/** Keeps the panels still while the pointer is near their rows. Answers a function that ends this. */
const keepStill = (frame: HTMLElement, pointed: RefObject<Element | undefined>): (() => void) => {
  const held = new Set<HTMLElement>();
  /** The panel in which the pointer rests. */
  let restsIn: Element | null | undefined;
  /**
   * Lets the panels grow from the one on in which the pointer rests. While the pointer moves, only the last one that
   * has rows may grow, because it pushes none down.
   */
  const makeRoom = () => {
    const grids = [...frame.querySelectorAll<HTMLElement>('.ag-grid-viewport')];
    // The closed positions, where nothing trades at one press, give way unless the pointer is over them.
    const last = grids.findLast((grid) => grid.matches('section *, :hover') && grid.querySelector('.ag-row'));
    // While the page still loads, there is nothing to aim at.
    if (!last) return;
    for (const grid of grids.filter((each) => !held.has(each))) {
      held.add(grid);
      hold(grid);
      const rows = grid.querySelector('.ag-grid-scrolling-container')!;
      changes.observe(rows, { childList: true, attributeFilter: ['style'] });
    }
    const first = grids.find((grid) => grid === restsIn) ?? last;
    grids.forEach(({ style }, place) => {
      style.maxHeight = place < grids.indexOf(first) ? style.minHeight : '';
    });
    for (const grid of held) if (hasGrown(grid)) hold(grid);
    outOfSight.clear();
    held.forEach(tellCutOff);
  };
  const changes = new MutationObserver(makeRoom);
  const letGrowFrom = (panel?: Element | null) => {
    restsIn = panel;
    makeRoom();
  };
  let resting: ReturnType<typeof setTimeout> | undefined;
  const follow = () => {
    letGrowFrom();
    clearTimeout(resting);
    resting = setTimeout(() => letGrowFrom(pointed.current?.closest('.ag-grid-viewport')), AT_REST_MS);
  };
  follow();
  frame.addEventListener('pointerover', follow);
  return () => {
    frame.removeEventListener('pointerover', follow);
    clearTimeout(resting);
    changes.disconnect();
    held.forEach(release);
    outOfSight.clear();
    held.forEach(tellCutOff);
  };
};

/** Keeps the page long enough for what is on the screen: a shorter one would scroll back under the pointer. */
const keepPageLong = (frame: HTMLElement): (() => void) => {
  const keep = () => {
    const { top, bottom } = frame.getBoundingClientRect();
    const below = document.documentElement.scrollHeight - scrollY - bottom;
    frame.style.minHeight = scrollY > 0 ? `${innerHeight - below - top}px` : '';
  };
  addEventListener('scroll', keep, { passive: true });
  return () => {
    removeEventListener('scroll', keep);
    frame.style.minHeight = '';
  };
};

/**
 * Keeps each panel from growing while that would push down rows that the pointer is over or on its way to. The panel's
 * title counts the rows that do not fit. They show once the pointer rests in that panel or away from all rows.
 */
export const StillPanels = ({ area }: { area: RefObject<HTMLElement | null> }) => {
  const pointed = useRef<Element>(undefined);
  const isPointedAt = usePointedAt('.ag-row', { pointed, isAimedFromAfar: true });
  useEffect(() => keepPageLong(area.current!), [area]);
  useLayoutEffect(() => (isPointedAt ? keepStill(area.current!, pointed) : undefined), [area, isPointedAt]);
  return null;
};
