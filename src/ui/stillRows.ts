import { type RefObject, useEffect, useState } from 'react';

/** After this time, a hand that rests outside the rows is not on its way to one. */
const ON_ITS_WAY_MS = 1000;

/** The row under the pointer, also through the layer that an open popover or drawer lays over the page. */
const rowUnder = (rows: string, { target, clientX, clientY }: PointerEvent): Element | undefined => {
  const top = target as Element;
  const seen = top.matches?.('.MuiBackdrop-root') ? document.elementsFromPoint(clientX, clientY) : [top];
  return seen.flatMap((element) => element.closest?.(rows) ?? [])[0];
};

interface Pointing {
  /** Gets the row that the pointer is over. */
  pointed?: RefObject<Element | undefined>;
  /** For as long as the pointer moves, wherever it is, it may be on its way to a row. */
  isAimedFromAfar?: boolean;
}

/** Whether the pointer is over a row that the selector names, or was a moment ago. Then none of the rows may move. */
export const usePointedAt = (rows: string, { pointed, isAimedFromAfar }: Pointing = {}): boolean => {
  const [isPointedAt, setIsPointedAt] = useState(false);
  useEffect(() => {
    let leaving: ReturnType<typeof setTimeout> | undefined;
    const leave = () => {
      leaving ??= setTimeout(() => setIsPointedAt(false), ON_ITS_WAY_MS);
    };
    const follow = (event: PointerEvent) => {
      const row = rowUnder(rows, event);
      if (pointed) pointed.current = row;
      if (row || (isAimedFromAfar && event.type === 'pointermove')) {
        clearTimeout(leaving);
        leaving = undefined;
        setIsPointedAt(true);
      }
      if (!row) leave();
    };
    const listening = new AbortController();
    const options = { signal: listening.signal, capture: true, passive: true };
    // When rows scroll under a resting pointer, only "pointerover" tells of it.
    window.addEventListener('pointerover', follow, options);
    window.addEventListener('pointermove', follow, options);
    document.documentElement.addEventListener('pointerleave', leave, { signal: listening.signal });
    return () => {
      clearTimeout(leaving);
      listening.abort();
    };
  }, [rows, pointed, isAimedFromAfar]);
  return isPointedAt;
};

/** The present rows in their places on the screen, new ones last. A row that has gone leaves its `gapOf`, if any. */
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
