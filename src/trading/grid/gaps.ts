import type {
  CellPosition,
  GridApi,
  IRowNode,
  NavigateToNextCellParams,
  PostSortRowsParams,
} from 'ag-grid-community';
import { useMemo, useSyncExternalStore } from 'react';
import { followPointer, inTheirPlaces, type Pointed } from '../../ui/page';

/** Names a row for good, as the grid does. */
export type RowIdOf<Row> = (row: Row) => string;

/** Each gap, with the id of the row whose place it keeps. */
const keptIds = new WeakMap<object, string>();

export const isGap = ({ data }: Pick<IRowNode, 'data'>): boolean => keptIds.has(data);

/** Gaps have ids of their own, so that the grid forgets a row that has gone, its tick and what is half typed in it. */
export const rowIdsOf =
  <Row extends object>(idOf: RowIdOf<Row>) =>
  ({ data }: { data: Row }): string => {
    const kept = keptIds.get(data);
    return kept === undefined ? idOf(data) : `gap ${kept}`;
  };

/** The id of a row on the screen, or of the one whose place it keeps. */
const keptIdOf = (row: Element): string => row.getAttribute('row-id')!.replace(/^gap /, '');

/** In a grid that is scrolled, no other row could come or go without moving the one under the pointer. */
const isScrolled = (row: Element): boolean => Boolean(row.closest('.ag-grid-viewport')?.scrollTop);

/** For so long after rows have moved, a hand may be on its way to where one of them was. */
const MOVED_MS = 700;
let moved = { at: Number.NEGATIVE_INFINITY, restsOn: '' };

/** To be called when the rows beside the one under the resting pointer have moved. */
export const noteMoved = (restsOn: Element): void => {
  moved = { at: performance.now(), restsOn: keptIdOf(restsOn) };
};

/** Drops a press, from its beginning to its end, that may be meant for a row which was there a moment ago. */
const dropStrayPresses = (): (() => void) => {
  let isStray = false;
  const judge = (event: Event) => {
    const row = event.type === 'pointerdown' && (event.target as Element).closest('.ag-row');
    if (event.type === 'pointerdown')
      isStray = !!row && performance.now() < moved.at + MOVED_MS && keptIdOf(row) !== moved.restsOn;
    if (!isStray) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const listening = new AbortController();
  for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'dblclick'])
    window.addEventListener(type, judge, { capture: true, signal: listening.signal });
  return () => listening.abort();
};

let latest: Pointed = 'away';
const watchers = new Set<() => void>();
let stopFollowing = () => {};

const followRows = (watcher: () => void): (() => void) => {
  if (watchers.size === 0) {
    const stops = [
      dropStrayPresses(),
      followPointer('.ag-row', (next) => {
        latest = next instanceof Element && isScrolled(next) ? 'on its way' : next;
        for (const tell of watchers) tell();
      }),
    ];
    stopFollowing = () => {
      for (const stop of stops) stop();
    };
  }
  watchers.add(watcher);
  return () => {
    watchers.delete(watcher);
    if (watchers.size > 0) return;
    stopFollowing();
    latest = 'away';
  };
};

/** Where the pointer is among the rows of all grids. They hear of it together. */
export const usePointedRow = (): Pointed => useSyncExternalStore(followRows, () => latest);

/** What the grid shows, without its gaps. */
export const shownRows = <Row>(api: GridApi<Row>): IRowNode<Row>[] => {
  const rows: IRowNode<Row>[] = [];
  api.forEachNodeAfterFilterAndSort((row) => isGap(row) || rows.push(row));
  return rows;
};

/** The arrow keys step over gaps: there no key would trade. */
export const stepOverGaps = ({
  api,
  previousCellPosition: from,
  nextCellPosition: to,
}: NavigateToNextCellParams): CellPosition | null => {
  if (!to) return null;
  const step = Math.sign(to.rowIndex - from.rowIndex) || 1;
  const isGapAt = (place: number) => isGap({ data: api.getDisplayedRowAtIndex(place)?.data });
  let { rowIndex } = to;
  while (isGapAt(rowIndex)) rowIndex += step;
  return rowIndex < api.getDisplayedRowCount() ? { ...to, rowIndex } : null;
};

interface Stillness {
  pointed: Pointed;
  /** The rows of another account take no place of theirs. */
  accountId: number;
}

/** While the pointer is over rows, each has a gap in reserve, for the case that it goes or falls out of the grid's filter. */
export const useGapsInReserve = <Row extends object>(
  rows: Row[],
  idOf: RowIdOf<Row>,
  { pointed, accountId }: Stillness,
): Row[] => {
  const isStill = pointed !== 'away';
  const reserve = useMemo(() => ({ isStill, accountId, gaps: new Map<string, Row>() }), [isStill, accountId]);
  return useMemo(() => {
    if (pointed === 'away') return rows;
    for (const row of rows) {
      const id = idOf(row);
      if (reserve.gaps.has(id)) continue;
      const gap = { ...row };
      keptIds.set(gap, id);
      reserve.gaps.set(id, gap);
    }
    return [...rows, ...reserve.gaps.values()];
  }, [reserve, rows, idOf, pointed]);
};

/** What the trader himself has sorted and filtered by. */
const arrangementOf = (api: GridApi): string =>
  JSON.stringify([
    api.getColumnState().map(({ sort, sortIndex }) => [sort, sortIndex]),
    api.getFilterModel(),
  ]);

/**
 * Puts the rows of a grid back into their places after each sorting, for as long as it has gaps in reserve. Once the
 * pointer rests, empty places below it close up.
 */
export const createPlaceKeeper = () => {
  let last: IRowNode[] = [];
  let arrangement: string | undefined;
  return (pointed: Pointed) =>
    ({ api, nodes }: PostSortRowsParams): void => {
      const before = arrangement;
      arrangement = arrangementOf(api);
      const rows = nodes.filter((node) => !isGap(node));
      const gaps = new Map(nodes.filter(isGap).map((node) => [keptIds.get(node.data), node]));
      const idOf = (node: IRowNode) => keptIds.get(node.data) ?? node.id;
      const restsOn = pointed instanceof Element && keptIdOf(pointed);
      const restsAt = restsOn ? last.findIndex((node) => idOf(node) === restsOn) : last.length;
      const closesUp = (node: IRowNode) => isGap(node) && last.indexOf(node) > restsAt;
      const gapOf = (gone: IRowNode) => (closesUp(gone) ? undefined : gaps.get(idOf(gone)));
      const isStill = gaps.size > 0 && arrangement === before;
      if (isStill && pointed instanceof Element && last.some(closesUp)) noteMoved(pointed);
      last = isStill ? inTheirPlaces(last, rows, { idOf, gapOf }) : rows;
      nodes.splice(0, nodes.length, ...last);
    };
};
