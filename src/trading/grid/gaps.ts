import type {
  CellPosition,
  GridApi,
  IRowNode,
  NavigateToNextCellParams,
  PostSortRowsParams,
} from 'ag-grid-community';
import { type RefObject, useMemo } from 'react';
import { inTheirPlaces } from '../../ui/page';

/** Names what the trader has chosen to see: whose rows, and which of them. */
export type View = string | number;

/** The lasting id of a row, by which the grid knows it. */
export type RowIdOf<Row> = (row: Row) => string;

/** Each gap, with the id of the row whose place it keeps. */
const keptIds = new WeakMap<object, string>();

/** What the trader had chosen to see when each gap was made. */
const viewsOfGaps = new WeakMap<object, View>();

export const isGap = ({ data }: Pick<IRowNode, 'data'>): boolean => keptIds.has(data);

/** Gaps have ids of their own, so that the grid forgets a row that has gone, with its tick and half-typed text. */
export const rowIdsOf =
  <Row extends object>(idOf: RowIdOf<Row>) =>
  ({ data }: { data: Row }): string => {
    const kept = keptIds.get(data);
    return kept === undefined ? idOf(data) : `gap ${kept}`;
  };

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
  isStill: boolean;
  /** Another view begins without gaps. */
  view: View;
}

/** While no row may move, each has a gap in reserve, which takes its place if it goes or falls out of the filter. */
export const useGapsInReserve = <Row extends object>(
  rows: Row[],
  idOf: RowIdOf<Row>,
  { isStill, view }: Stillness,
): Row[] => {
  const reserve = useMemo(() => ({ isStill, view, gaps: new Map<string, Row>() }), [isStill, view]);
  return useMemo(() => {
    if (!reserve.isStill) return rows;
    for (const row of rows) {
      const id = idOf(row);
      if (reserve.gaps.has(id)) continue;
      const gap = { ...row };
      keptIds.set(gap, id);
      viewsOfGaps.set(gap, reserve.view);
      reserve.gaps.set(id, gap);
    }
    return [...rows, ...reserve.gaps.values()];
  }, [reserve, rows, idOf]);
};

/** What the trader himself has sorted and filtered by. */
const arrangementOf = (api: GridApi): string =>
  JSON.stringify([
    api.getColumnState().map(({ sort, sortIndex }) => [sort, sortIndex]),
    api.getFilterModel(),
  ]);

const idOfPlace = (node: IRowNode) => keptIds.get(node.data) ?? node.id;

/** The ids of rows and gaps that the page has no room for now. Nobody aims at them, so they may move. */
export const outOfSight = new Set<string>();

/** How long a gap stays empty. By then, a hand that was on its way to the row that has gone has arrived. */
const EMPTY_FOR_MS = 3000;

const sortAnew = (api: GridApi): void => {
  if (!api.isDestroyed()) api.refreshClientSideRowModel('sort');
};

/**
 * Puts the rows of a grid back into their places after each sorting, for as long as the grid has gaps in reserve. New
 * rows come last, or into a gap at which nobody aims any more.
 */
export const createPlaceKeeper = (pointed: RefObject<Element | undefined>) => {
  let last: IRowNode[] = [];
  let emptySince = new Map<IRowNode, number>();
  let arrangement: string | undefined;
  /** Unknown while the grid has no gaps. */
  let view: View | undefined;
  let sortingAnew: ReturnType<typeof setTimeout> | undefined;

  const isFree = (place: IRowNode): boolean => {
    const since = emptySince.get(place);
    const pointedId = pointed.current?.getAttribute('row-id');
    // The pointer may have come while the row was still in the place of the gap.
    const isPointedAt = pointedId === place.id || pointedId === idOfPlace(place);
    return since !== undefined && performance.now() - since >= EMPTY_FOR_MS && !isPointedAt;
  };
  const keepPlaces = (rows: readonly IRowNode[], gaps: readonly IRowNode[], api: GridApi): IRowNode[] => {
    const inSight = last.filter(({ id }) => !outOfSight.has(id!));
    const places = new Set(inSight.map(idOfPlace));
    const known = rows.filter((node) => places.has(idOfPlace(node)));
    const fresh = rows.filter((node) => !places.has(idOfPlace(node)));
    const gapOf = (gone: IRowNode) =>
      (isFree(gone) ? fresh.shift() : undefined) ?? gaps.find((gap) => idOfPlace(gap) === idOfPlace(gone));
    const kept = inTheirPlaces(inSight, known, { idOf: idOfPlace, gapOf });
    // A new row may be out of sight at the end. After this time it can move into a gap.
    clearTimeout(sortingAnew);
    if (fresh.length > 0) sortingAnew = setTimeout(() => sortAnew(api), EMPTY_FOR_MS);
    return [...kept, ...fresh];
  };

  return ({ api, nodes }: PostSortRowsParams): void => {
    const before = { arrangement, view };
    arrangement = arrangementOf(api);
    const rows = nodes.filter((node) => !isGap(node));
    const gaps = nodes.filter(isGap);
    view = gaps[0] && viewsOfGaps.get(gaps[0].data);
    const isSameView = arrangement === before.arrangement && view === (before.view ?? view);
    last = gaps.length > 0 && isSameView ? keepPlaces(rows, gaps, api) : rows;
    const now = performance.now();
    emptySince = new Map(last.filter(isGap).map((gap) => [gap, emptySince.get(gap) ?? now]));
    nodes.splice(0, nodes.length, ...last);
  };
};
