import type { ColumnState } from 'ag-grid-community';
import { useEffect, useState } from 'react';
import type { UserSettings } from '../../model';
import type { SavedColumnEntry } from '../records';
import { type GridColumn, type PositionColumn, selectionCol } from './columns';

/** The user's columns in the user's order. Widths and contents stay the program's own. */
export const loadSavedColumns = (
  initial: PositionColumn[],
  settings: Pick<UserSettings, 'positions_table_columns'>,
): PositionColumn[] => {
  if (!settings.positions_table_columns) return initial;
  try {
    const saved: SavedColumnEntry[] = JSON.parse(settings.positions_table_columns);
    return saved.map((entry) => {
      const known = initial.find(({ field }) => field === entry.field);
      return known ? { ...known, ...entry, minWidth: known.minWidth } : entry;
    });
  } catch (failure) {
    console.error('Error loading saved columns:', failure);
    return initial;
  }
};

/**
 * The widths that columns need for their longest content, used in place of their own least width: MIDCPNIFTY, a price
 * of five digits, a loss of seven. With these widths, a screen of 1920 pixels just has everything in view.
 */
const neededWidths: Record<string, number> = {
  instrument: 102,
  expiry: 64,
  strikePrice: 64,
  netQuantity: 82,
  ltp: 80,
  avgPrice: 76,
  pnl: 104,
  posValue: 110,
  sl: 154,
  target: 138,
  spotWiseSlTarget: 146,
  moveTo: 266,
  addActions: 140,
  moveAway: 200,
  moveClose: 200,
  actions: 140,
};

const widthOf = ({ field, minWidth }: PositionColumn): number => neededWidths[field] ?? minWidth;

const sumOfWidths = (columns: readonly PositionColumn[]): number =>
  columns.reduce((sum, column) => sum + widthOf(column), 0);

/** The columns for the grid, which knows no order of calls and puts. They share the width that it has left. */
export const gridColumns = (columns: readonly PositionColumn[]): GridColumn[] =>
  columns.map((column) => {
    const { sort, ...rest } = column;
    const width = widthOf(column);
    return {
      ...(rest as GridColumn),
      ...((sort === 'asc' || sort === 'desc') && { sort }),
      minWidth: width,
      width,
      flex: width,
    };
  });

const protection = ['sl', 'target', 'spotWiseSlTarget'];

/** Columns that act on the primary account's positions, or protect them. */
const primaryOnly = [
  ...protection,
  'moveTwoAway',
  'moveTwoClose',
  'moveTo',
  'addActions',
  'moveAway',
  'moveClose',
  'actions',
];

/** Columns that stay in view while the others scroll. Where there is little room, the first of them stays longest. */
const pinnedRight = ['actions', 'addActions', 'moveAway', 'moveClose'];

/** "Exit" may cover the fields of stop loss and target in a narrow grid, the other buttons may not. */
const pinsOf = (shown: readonly PositionColumn[], room: number): PositionColumn[] => {
  const isProtection = ({ field }: PositionColumn) => protection.includes(field);
  let rest = room - sumOfWidths(shown.filter(({ field }) => !primaryOnly.includes(field)));
  const needed = sumOfWidths(shown.filter(isProtection));
  return pinnedRight
    .flatMap((name) => shown.find(({ field }) => field === name) ?? [])
    .filter((column) => {
      rest -= widthOf(column);
      return rest >= (column.field === 'actions' ? 0 : needed);
    });
};

/** Widens the columns that fit into the room until they fill it, so that no half column shows behind them. */
const filledWidths = (columns: readonly PositionColumn[], room: number): Map<PositionColumn, number> => {
  const inSight = columns.filter((_, place) => sumOfWidths(columns.slice(0, place + 1)) <= room);
  let rest = room;
  return new Map(
    inSight.map((column, place) => {
      const width = Math.round((rest * widthOf(column)) / sumOfWidths(inSight.slice(place)));
      rest -= width;
      return [column, width];
    }),
  );
};

interface GridPlace {
  /** The grid shows the primary account. */
  isPrimary: boolean;
  /** In pixels. */
  width: number;
  /** The user wants all columns to scroll. */
  isFullTableScroll: boolean;
}

/**
 * Which columns a grid shows, and which of them it pins to its right edge. Where the grid is too narrow for all, the
 * buttons stay in reach, but never cover the figures that the trader needs to press them.
 */
export const arrangeColumns = (
  columns: readonly PositionColumn[],
  { isPrimary, width, isFullTableScroll }: GridPlace,
): ColumnState[] => {
  const isHidden = ({ field, hide }: PositionColumn) =>
    isPrimary ? Boolean(hide) : primaryOnly.includes(field);
  const shown = columns.filter((column) => !isHidden(column));
  const room = width - selectionCol.width;

  const isTooWide = sumOfWidths(shown) > room;
  const pins = isTooWide && !isFullTableScroll ? pinsOf(shown, room) : [];
  const scrolling = shown.filter((column) => !pins.includes(column));
  const widths = isTooWide ? filledWidths(scrolling, room - sumOfWidths(pins)) : new Map();
  return columns.map((column) => ({
    colId: column.field,
    hide: isHidden(column),
    pinned: pins.includes(column) ? 'right' : null,
    width: widths.get(column) ?? widthOf(column),
    // Columns share the width that is left. Where the grid is too narrow, none grows, or it would reach past the edge.
    flex: isTooWide ? null : widthOf(column),
  }));
};

/** The columns of both grids; none until the settings are there. */
export const useColumnStorage = (initial: PositionColumn[], settings: UserSettings | null | undefined) => {
  const [columnDefs, setColumnDefs] = useState<PositionColumn[]>([]);
  const isLoaded = Boolean(settings);
  const saved = settings?.positions_table_columns;
  // Depends on this setting alone: others change while prices move, and would undo what the user has dragged.
  useEffect(() => {
    if (isLoaded) setColumnDefs(loadSavedColumns(initial, { positions_table_columns: saved }));
  }, [initial, isLoaded, saved]);
  return { columnDefs, setColumnDefs };
};
