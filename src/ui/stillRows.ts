import { type RefObject, useEffect, useState } from 'react';

/** By then a hand that rests outside the rows is not on its way to one. */
const ON_ITS_WAY_MS = 1000;

/** An open popover or drawer lays a ground over the page, through which the pointer is still over what he sees. */
const rowUnder = (rows: string, { target, clientX, clientY }: PointerEvent): Element | undefined => {
  const top = target as Element;
  const seen = top.matches?.('.MuiBackdrop-root') ? document.elementsFromPoint(clientX, clientY) : [top];
  return seen.flatMap((element) => element.closest?.(rows) ?? [])[0];
};

interface Pointing {
  /** Gets the row that the pointer is over. */
  pointed?: RefObject<Element | undefined>;
  /** It may be on its way to a row for as long as it moves, wherever it is. */
  isAimedFromAfar?: boolean;
}

/** Whether the pointer is over one of the rows that a selector names, or was a moment ago. Then none may move. */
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
    // Rows that are scrolled under a resting pointer tell of it by "over" alone.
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
