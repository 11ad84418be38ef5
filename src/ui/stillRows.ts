import { useEffect, useState } from 'react';

/** A hand that leaves the rows may be on its way to others. */
const ON_ITS_WAY_MS = 1000;
/**
 * After so long without a move, and with no row coming or going, he aims at none that he saw before. Who answers a stop loss that
 * has closed a row presses within two or three seconds.
 */
const AT_REST_MS = 5000;

/** Where the pointer is among some rows: over none, on its way, or at rest on this one. */
export type Pointed = 'away' | 'on its way' | Element;

const ROWS_CHANGED = 'pavona-rows-changed';

/** To be called when rows have come or gone. */
export const tellRowsChanged = (): void => void window.dispatchEvent(new Event(ROWS_CHANGED));

/** An open popover or drawer lays a ground over the page, through which the pointer is still over what he sees. */
const rowUnder = (rows: string, { target, clientX, clientY }: PointerEvent): Element | undefined => {
  const top = target as Element;
  const seen = top.matches?.('.MuiBackdrop-root') ? document.elementsFromPoint(clientX, clientY) : [top];
  return seen.flatMap((element) => element.closest?.(rows) ?? [])[0];
};

/** Tells where the pointer is among the rows that a selector names, until the answer is called. */
export const followPointer = (rows: string, tell: (pointed: Pointed) => void): (() => void) => {
  let last: Element | undefined;
  let settling: ReturnType<typeof setTimeout> | undefined;
  const settle = () => {
    tell('on its way');
    clearTimeout(settling);
    settling = setTimeout(() => tell(last ?? 'away'), last ? AT_REST_MS : ON_ITS_WAY_MS);
  };
  const come = (row?: Element, isMoving = false) => {
    if (row === last && !(row && isMoving)) return;
    last = row;
    settle();
  };
  const listening = new AbortController();
  const options = { signal: listening.signal, capture: true, passive: true };
  const follow = (event: PointerEvent) => come(rowUnder(rows, event), event.type === 'pointermove');
  // Rows that are scrolled under a resting pointer tell of it by "over" alone.
  window.addEventListener('pointerover', follow, options);
  window.addEventListener('pointermove', follow, options);
  window.addEventListener(ROWS_CHANGED, () => last && settle(), options);
  document.documentElement.addEventListener('pointerleave', () => come(), { signal: listening.signal });
  return () => {
    clearTimeout(settling);
    listening.abort();
  };
};

/** Whether the pointer is over one of the rows that a selector names, or was a moment ago. */
export const usePointedAt = (rows: string): boolean => {
  const [isPointedAt, setIsPointedAt] = useState(false);
  useEffect(() => followPointer(rows, (pointed) => setIsPointedAt(pointed !== 'away')), [rows]);
  return isPointedAt;
};

/** The present rows in the places of those on the screen, and new ones last. What has gone leaves its gap, if any. */
export const inTheirPlaces = <Row>(
  shown: readonly Row[],
  present: readonly Row[],
  { idOf, gapOf }: { idOf: (row: Row) => unknown; gapOf: (gone: Row) => Row | undefined },
): Row[] => {
  const rest = new Map(present.map((row) => [idOf(row), row]));
  const places = shown.flatMap((row) => {
    const id = idOf(row);
    const now = rest.get(id) ?? gapOf(row);
    rest.delete(id);
    return now ?? [];
  });
  return [...places, ...rest.values()];
};
