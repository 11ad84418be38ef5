// @vitest-environment jsdom
import { expect, it, vi } from 'vitest';
import { arrangeColumns, gridColumns, loadSavedColumns } from './columnLayout';
import { getInitialColumns, selectionCol } from './columns';

const initial = getInitialColumns('dark', false);
const load = (saved: unknown) =>
  loadSavedColumns(initial, {
    positions_table_columns: typeof saved === 'string' ? saved : JSON.stringify(saved),
  });

it('takes order, names and visibility from the saved layout, and the least widths from the program', () => {
  const columns = load([
    { field: 'actions', headerName: 'Close', hide: true },
    { field: 'sl', minWidth: 10, pinned: null },
    { field: 'derivativeType', sort: 1 },
    { field: 'netQuantity', sort: 'asc' },
    { field: 'gone', headerName: 'Gone' },
  ]);
  const seen = columns.map(({ field, headerName, minWidth, hide }) => [field, headerName, minWidth, hide]);
  expect(seen).toEqual([
    ['actions', 'Close', 160, true],
    ['sl', 'SL', 170, false],
    ['derivativeType', 'CE/PE', 40, false],
    ['netQuantity', 'Qty', 90, false],
    ['gone', 'Gone', undefined, undefined],
  ]);
  // The order of calls and puts is no sort of the grid.
  expect(gridColumns(columns).map(({ sort }) => sort)).toEqual([
    undefined,
    undefined,
    undefined,
    'asc',
    undefined,
  ]);
});

it('keeps its own columns when none are saved or they cannot be read', () => {
  vi.spyOn(console, 'error').mockReturnValue();
  expect([load(''), load('{"a":'), load('{}')]).toEqual([initial, initial, initial]);
  expect(console.error).toHaveBeenCalledTimes(2);
});

const place = { isPrimary: true, width: 1896, isFullTableScroll: false };
it.each([
  ['at 1700 pixels', { width: 1700 }, ['addActions', 'moveAway', 'moveClose', 'actions']],
  ['at 1280, without those that would cover SL and target', { width: 1260 }, ['addActions', 'actions']],
  ['in a narrow window', { width: 800 }, ['actions']],
  ['at 1920, where everything fits', {}, []],
  ['when the user wants everything to scroll', { width: 1600, isFullTableScroll: true }, []],
  ['for another account', { isPrimary: false, width: 500 }, []],
])('keeps the order buttons in view %s', (_where, changes, expected) => {
  const state = arrangeColumns(initial, { ...place, ...changes });
  expect(state.filter(({ pinned }) => pinned === 'right').map(({ colId }) => colId)).toEqual(expected);
});

it('ends what scrolls with a whole column', () => {
  const columns = arrangeColumns(initial, { ...place, width: 1700 }).filter(({ hide }) => !hide);
  const widthOf = (isPinned: boolean) =>
    columns
      .filter(({ colId, pinned }) => Boolean(pinned) === isPinned && colId !== 'moveTo')
      .reduce((sum, { width }) => sum + (width ?? 0), 0);
  expect(widthOf(false)).toBe(1700 - selectionCol.width - widthOf(true));
});

it('shows of another account what cannot be pressed, also what the layout hides', () => {
  const shown = arrangeColumns(initial, { ...place, isPrimary: false }).filter(({ hide }) => !hide);
  expect(shown.map(({ colId }) => colId)).toEqual([
    'instrument',
    'expiry',
    'strikePrice',
    'derivativeType',
    'netQuantity',
    'ltp',
    'avgPrice',
    'pnl',
    'posValue',
  ]);
});
