import type { QueryClient } from '@tanstack/react-query';
import type { ColDef, SelectionColumnDef } from 'ag-grid-community';
import type { ComponentType } from 'react';
import { unrealizedMtmKey } from '../../execution';
import { quoteKey } from '../../marketdata';
import { parseExpiryDate, setting, type ThemeMode, userSettingsKey } from '../../model';
import { slTargetKey, spotWiseSlTargetKey } from '../../orderupdates';
import type { SlTargetKind } from '../../orderupdates/page';
import { derivativeType } from '../../ui/page';
import type { PositionGridRow, SavedColumnEntry } from '../records';
import { AddActions } from './cells/AddActions';
import { MoveToCustomStrike } from './cells/MoveToCustomStrike';
import { PositionActions } from './cells/PositionActions';
import { LastPrice, PositionalPos, PositionPnl } from './cells/priceCells';
import { MoveAway, MoveClose, MoveTwoAway, MoveTwoClose } from './cells/shiftCells';
import { type PositionCellProps, whenSeen } from './cells/whenSeen';
import { SLTargetInput } from './slTargetCell/SLTargetInput';
import { SpotWiseSlTarget } from './slTargetCell/SpotWiseSlTarget';

export type GridColumn = ColDef<PositionGridRow>;

/** A column of the sold and bought grids, together with what the user has changed of it. */
export interface PositionColumn extends Omit<GridColumn, keyof SavedColumnEntry>, SavedColumnEntry {}

/** What the cells of a grid need to know besides their rows. */
export interface GridSurroundings {
  cache: QueryClient;
  /** The account whose positions are shown, and whether it is the primary one. */
  accountId: number;
  isPrimary: boolean;
}

type Figure = (row: PositionGridRow, surroundings: GridSurroundings) => number;

/** A cell that draws itself from its row. Its value is the whole row, so that the cell hears of every change. */
const drawnBy = (cell: ComponentType<PositionCellProps>): Partial<GridColumn> => ({
  cellRenderer: whenSeen(cell),
  valueGetter: ({ data }) => data,
});

/** A figure that changes while its row stays the same. The grid asks for the figure when it sorts. */
const sortedBy = (figure: Figure): Partial<GridColumn> => ({
  valueGetter: ({ data, context }) => (data ? figure(data, context) : 0),
  equals: () => false,
});

const pnlOf: Figure = ({ tradingSymbol }, { cache, accountId }) =>
  setting(cache.getQueryData(userSettingsKey), 'hide_pnl')
    ? 0
    : (cache.getQueryData(unrealizedMtmKey(tradingSymbol, accountId)) ?? 0);

const marketValueOf: Figure = ({ posValue }, { cache, isPrimary }) => {
  const id = isPrimary ? posValue.instrumentId : posValue.marketFeedId;
  return (id ? (cache.getQueryData(quoteKey(id)) ?? 0) : 0) * posValue.netQuantity;
};

const levelOf =
  (kind: SlTargetKind): Figure =>
  ({ instrumentId }, { cache }) =>
    Number(cache.getQueryData(slTargetKey(kind, instrumentId))?.data.value) || 0;

const spotLevelOf: Figure = ({ instrumentId }, { cache }) =>
  Number(
    cache.getQueryData(spotWiseSlTargetKey)?.data.find((entry) => entry.instrumentId === instrumentId)?.value,
  ) || 0;

const byDate = (one: PositionGridRow | undefined, other: PositionGridRow | undefined): number =>
  Number(parseExpiryDate(one?.originalExpiry)) - Number(parseExpiryDate(other?.originalExpiry));

const number = { cellClass: 'number', headerClass: 'number' };
const controls = { cellClass: 'controls', headerClass: 'centred' };
/** Stop loss and target stay while their row is out of view, so that a half-typed price is not lost. */
const protection = { ...controls, cellRenderer: SLTargetInput };
const orders = { cellClass: 'controls divided', headerClass: 'centred divided' };

/** The columns as the program lays them out. `plain` leaves the colours of calls and puts to the whole row. */
export const getInitialColumns = (mode: ThemeMode, plain: boolean): PositionColumn[] => {
  const optionType = (fontWeight: number): Partial<GridColumn> => ({
    sortable: false,
    cellStyle: ({ data }) => ({
      fontWeight,
      ...(data && !plain && { color: derivativeType[data.derivativeType](mode) }),
    }),
  });
  const column = (field: string, headerName: string, minWidth: number, rest: Partial<GridColumn> = {}) =>
    ({ field, headerName, minWidth, hide: false, ...rest }) as PositionColumn;

  return [
    column('instrument', 'Index', 70),
    column('expiry', 'Expiry', 70, {
      comparator: (_one, _other, { data: one }, { data: other }) => byDate(one, other),
    }),
    column('strikePrice', 'Strike Price', 70, { ...number, ...optionType(500) }),
    column('derivativeType', 'CE/PE', 40, optionType(700)),
    column('netQuantity', 'Qty', 90, { ...number, cellStyle: { fontWeight: 700, fontSize: 15 } }),
    column('ltp', 'LTP', 70, {
      ...number,
      ...drawnBy(LastPrice),
      sortable: false,
      cellStyle: { fontWeight: 700 },
    }),
    column('avgPrice', 'Avg. Price', 70, { ...number, valueFormatter: ({ value }) => value?.toFixed(2) }),
    column('pnl', 'PnL', 80, { ...number, ...drawnBy(PositionPnl), ...sortedBy(pnlOf) }),
    column('posValue', 'Pos. Value', 80, {
      ...number,
      ...drawnBy(PositionalPos),
      ...sortedBy(marketValueOf),
      hide: true,
      cellStyle: { fontWeight: 500 },
    }),
    column('sl', 'SL', 170, { ...protection, ...sortedBy(levelOf('sl')) }),
    column('target', 'Target', 155, { ...protection, ...sortedBy(levelOf('target')) }),
    column('spotWiseSlTarget', 'Synth. SL/Target', 130, {
      ...controls,
      cellRenderer: SpotWiseSlTarget,
      ...sortedBy(spotLevelOf),
      hide: true,
    }),
    column('moveTwoAway', 'Move 2 Away', 220, { ...orders, ...drawnBy(MoveTwoAway), hide: true }),
    column('moveTwoClose', 'Move 2 Close', 220, { ...orders, ...drawnBy(MoveTwoClose), hide: true }),
    column('moveTo', 'Move To', 295, { ...orders, ...drawnBy(MoveToCustomStrike), sortable: false }),
    column('addActions', 'Add', 180, { ...orders, ...drawnBy(AddActions), sortable: false }),
    column('moveAway', 'Move Away', 210, { ...orders, ...drawnBy(MoveAway), sortable: false }),
    column('moveClose', 'Move Close', 210, { ...orders, ...drawnBy(MoveClose), sortable: false }),
    column('actions', 'Exit', 160, { ...orders, ...drawnBy(PositionActions), sortable: false }),
  ];
};

/** The column of check boxes, in front of all others. */
export const selectionCol = {
  width: 40,
  pinned: 'left',
  lockPinned: true,
  lockPosition: true,
  suppressMovable: true,
  resizable: false,
  suppressHeaderMenuButton: true,
} satisfies SelectionColumnDef;
