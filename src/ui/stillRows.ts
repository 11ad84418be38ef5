import { type RefObject, useEffect, useState } from 'react';

/** A hand that leaves the rows may be on its way to others. */
const ON_ITS_WAY_MS = 1000;
/** A pointer that has not moved at all for so long has no hand on it. */
const LEFT_ALONE_MS = 5 * 60_000;

const isInRow = ({ target }: Event): boolean => (target as Element).closest?.('tbody tr, .ag-row') != null;

/**
 * Whether the pointer is over the rows in an element, or was a moment ago. Whoever presses a key, or clicks elsewhere, is
 * not about to press a row.
 */
export const usePointedAt = (element: RefObject<HTMLElement | null>): boolean => {
  const [isPointedAt, setIsPointedAt] = useState(false);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const stop = () => setIsPointedAt(false);
    const stopIn = (ms: number) => {
      clearTimeout(timer);
      timer = setTimeout(stop, ms);
    };
    const follow = (event: PointerEvent) => {
      if (isInRow(event)) setIsPointedAt(true);
      stopIn(isInRow(event) ? LEFT_ALONE_MS : ON_ITS_WAY_MS);
    };
    const leave = () => stopIn(ON_ITS_WAY_MS);
    const click = (event: MouseEvent) => isInRow(event) || stop();

    const listening = new AbortController();
    const { signal } = listening;
    const area = element.current;
    area?.addEventListener('pointermove', follow, { signal });
    // A finger comes without a move.
    area?.addEventListener('pointerdown', follow, { signal });
    area?.addEventListener('pointerleave', leave, { signal });
    window.addEventListener('click', click, { signal, capture: true });
    window.addEventListener('keydown', stop, { signal, capture: true });
    return () => {
      clearTimeout(timer);
      listening.abort();
    };
  }, [element]);
  return isPointedAt;
};

export interface StillRow {
  /** Keeps the place of a row that has gone. */
  isGap?: boolean;
}

/** The present rows in the places of those on the screen. New ones come last. */
export const inTheirPlaces = <Row extends StillRow>(
  shown: readonly Row[],
  rows: readonly Row[],
  idOf: (row: Row) => unknown,
): Row[] => {
  const rest = new Map(rows.map((row) => [idOf(row), row]));
  const places = shown.map((row) => {
    const present = rest.get(idOf(row));
    rest.delete(idOf(row));
    return present ?? (row.isGap ? row : { ...row, isGap: true });
  });
  return [...places, ...rest.values()];
};
