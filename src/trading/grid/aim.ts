import { enqueueSnackbar } from 'notistack';
import { rowUnder } from '../../ui/page';

/** Who has seen a row go may still press there two or three seconds later. */
const LOOKS_EVERY_MS = 1500;
/** Longer than a double click takes. */
const LOOKS_ANEW_MS = 500;

/** What is seen of a row, on the page. */
interface Place {
  id: string;
  top: number;
  bottom: number;
}

const idOf = (row: Element): string => row.getAttribute('row-id') ?? '';

/** Without gaps: nobody aims at them. */
const placesIn = (grid: Element): Place[] => {
  const seen = grid.getBoundingClientRect();
  return [...grid.querySelectorAll('.ag-row:not(.ag-full-width-row)')].map((row) => {
    const { top, bottom } = row.getBoundingClientRect();
    return {
      id: idOf(row),
      top: Math.max(top, seen.top) + scrollY,
      bottom: Math.min(bottom, seen.bottom) + scrollY,
    };
  });
};

const placesNow = (): Place[] => [...document.querySelectorAll('.ag-grid-viewport')].flatMap(placesIn);

/** Whether others stood there, and this one did not. */
const hasCome = (row: Element, y: number, places: readonly Place[]): boolean => {
  const there = places.filter(({ top, bottom }) => top <= y && y < bottom);
  return there.length > 0 && there.every(({ id }) => id !== idOf(row));
};

/** Drops a press that was meant for another row, which stood there a moment ago, whatever has moved them since. */
const dropStrayPresses = (): (() => void) => {
  let before: Place[] = [];
  let latest = placesNow();
  const looking = setInterval(() => {
    before = latest;
    latest = placesNow();
  }, LOOKS_EVERY_MS);
  let lookingAnew: ReturnType<typeof setTimeout> | undefined;
  let isStray = false;
  const judge = (event: Event) => {
    const { type, target, pageY, detail } = event as PointerEvent;
    if (type === 'pointerdown') {
      const row = (target as Element).closest('.ag-row');
      isStray = row !== null && hasCome(row, pageY, before);
      if (isStray)
        enqueueSnackbar('Nothing was pressed: another row has just come there', { variant: 'warning' });
      // He has been told, or has himself opened, sorted or filtered what he sees then.
      if (isStray || !row) {
        clearTimeout(lookingAnew);
        lookingAnew = setTimeout(() => {
          latest = placesNow();
          before = latest;
        }, LOOKS_ANEW_MS);
      }
    }
    const isByKeyboard = type === 'click' && detail === 0;
    if (!isStray || isByKeyboard) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const listening = new AbortController();
  for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'dblclick'])
    window.addEventListener(type, judge, { signal: listening.signal, capture: true });
  return () => {
    clearInterval(looking);
    clearTimeout(lookingAnew);
    listening.abort();
  };
};

let pointed: Element | undefined;

/** Of the row that the pointer is over, also where that has just gone. */
export const pointedRowId = (): string => (pointed ? idOf(pointed) : '');

const followPointer = (): (() => void) => {
  const listening = new AbortController();
  const follow = (event: PointerEvent) => {
    pointed = rowUnder('.ag-row', event);
  };
  for (const type of ['pointerover', 'pointermove'] as const)
    window.addEventListener(type, follow, { signal: listening.signal, capture: true, passive: true });
  return () => {
    listening.abort();
    pointed = undefined;
  };
};

let grids = 0;
let stops: (() => void)[] = [];

/** To be called for each grid. Answers what ends it. */
export const keepAim = (): (() => void) => {
  if (grids === 0) stops = [dropStrayPresses(), followPointer()];
  grids += 1;
  return () => {
    grids -= 1;
    if (grids === 0) for (const stop of stops) stop();
  };
};
