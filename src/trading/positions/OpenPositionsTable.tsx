import { useQueryClient } from '@tanstack/react-query';
import type { GridApi, IRowNode } from 'ag-grid-community';
import { useEffect, useMemo, useRef, useState } from 'react';
import { setting } from '../../model';
import { useInstrumentStoreContext, useWhenChanged } from '../../model/page';
import { useUserSettings } from '../../shell/account/page';
import { DataGrid } from '../grid/DataGrid';
import { isGap } from '../grid/gaps';
import type { PositionGridRow, TableType } from '../records';
import { useTradingKeys } from '../tradingKeys';
import { arrangeColumns, gridColumns } from './columnLayout';
import { type GridSurroundings, type PositionColumn, selectionCol } from './columns';
import { isEditableElement } from './isEditableElement';
import { NoPositions } from './NoPositions';
import { OpenPositionPopover } from './OpenPositionPopover';
import { openPositionKeys, type PositionMode } from './PositionPopover';
import { arePutsFirst, buildPositionGridRows } from './positionRows';
import { PositionsArea } from './positionsLayout';
import { rowIdOf, useKeptFocus } from './useKeptFocus';
import { usePositionsView, useShownPositions } from './useShownPositions';

interface PositionsTableProps {
  columnDefs: PositionColumn[];
  /** Takes the trading symbols of the ticked rows. */
  setSelected: (tradingSymbols: string[]) => void;
  /** The keyboard has come into the grid. */
  onFocus: () => void;
}

const rowSelection = {
  mode: 'multiRow',
  selectAll: 'filtered',
  enableClickSelection: false,
  isRowSelectable: (row: IRowNode) => !isGap(row),
} as const;

const defaultColDef = {
  resizable: true,
  wrapHeaderText: true,
  // Keys that are typed into a field of a cell do not move the grid's focus.
  suppressKeyboardEvent: () => isEditableElement(document.activeElement),
};

const idOf = ({ instrumentId, tradingSymbol }: PositionGridRow) => String(instrumentId || tradingSymbol);

/** The sold or the bought positions of the shown account. */
const OpenPositionsTable = ({
  tableType,
  columnDefs,
  setSelected,
  onFocus,
}: PositionsTableProps & { tableType: TableType }) => {
  const cache = useQueryClient();
  const { primaryBroker, positionBroker } = useInstrumentStoreContext();
  const { data: settings } = useUserSettings();
  const story = useShownPositions(positionBroker.id);
  const view = usePositionsView(positionBroker.id);
  const area = useRef<HTMLDivElement>(null);
  const [api, setApi] = useState<GridApi<PositionGridRow> | null>(null);
  const [width, setWidth] = useState(0);
  const [popover, setPopover] = useState<{ cell: HTMLElement; symbol: string; mode: PositionMode } | null>(
    null,
  );

  const putsFirst = arePutsFirst(columnDefs);
  const rows = useMemo(
    () => buildPositionGridRows(story, tableType, putsFirst),
    [story, tableType, putsFirst],
  );
  const columns = useMemo(() => gridColumns(columnDefs), [columnDefs]);
  const isPrimary = positionBroker.id === primaryBroker.id;
  const surroundings = useMemo<GridSurroundings>(
    () => ({ cache, accountId: positionBroker.id, isPrimary }),
    [cache, positionBroker.id, isPrimary],
  );

  const isFullTableScroll = setting(settings, 'isFullTableScroll');
  useEffect(() => {
    if (!api || !width) return;
    api.applyColumnState({ state: arrangeColumns(columnDefs, { isPrimary, width, isFullTableScroll }) });
  }, [api, columnDefs, isPrimary, width, isFullTableScroll]);

  // Two accounts of one broker have the same id for an option, so its row would stay ticked when the account changes.
  useWhenChanged([positionBroker.id], () => api?.deselectAll());

  const noteClosedByKey = useKeptFocus(api, area);

  useTradingKeys('openPositions', ({ key, ctrlKey, metaKey, altKey }) => {
    const mode = openPositionKeys[key];
    const focused = document.activeElement;
    const cell = area.current?.contains(focused) && focused?.closest<HTMLElement>('.ag-cell');
    if (!mode || !cell || ctrlKey || metaKey || altKey) return false;
    if (isEditableElement(focused) && !key.startsWith('F')) return false;
    const row = api?.getRowNode(rowIdOf(cell))?.data;
    if (!row) return false;
    setPopover({ cell, symbol: row.tradingSymbol, mode });
    return true;
  });
  const traded = rows.find(({ tradingSymbol }) => tradingSymbol === popover?.symbol);
  // The position may have been closed meanwhile, for example by a stop loss. Enter would open it anew.
  if (popover && !traded) setPopover(null);

  return (
    <PositionsArea ref={area} data-coloured={setting(settings, 'cepeDiff')} onFocus={onFocus}>
      <DataGrid<PositionGridRow>
        rowData={rows}
        idOf={idOf}
        view={`${view} ${putsFirst}`}
        isAimedFromAfar
        columnDefs={columns}
        defaultColDef={defaultColDef}
        selectionColumnDef={selectionCol}
        rowSelection={rowSelection}
        context={surroundings}
        getRowClass={({ data }) => data?.derivativeType}
        ensureDomOrder
        suppressColumnVirtualisation
        suppressDragLeaveHidesColumns
        noRowsOverlayComponent={NoPositions}
        onGridReady={({ api: ready }) => setApi(ready)}
        onGridSizeChanged={({ clientWidth }) => setWidth(clientWidth)}
        onSelectionChanged={({ api: grid }) =>
          setSelected(grid.getSelectedRows().map(({ tradingSymbol }) => tradingSymbol))
        }
      />
      {popover && traded && (
        <OpenPositionPopover
          key={popover.symbol}
          row={traded}
          anchor={popover.cell}
          mode={popover.mode}
          setMode={(mode) => setPopover({ ...popover, mode })}
          onExit={() => noteClosedByKey(popover.symbol)}
          onClose={() => setPopover(null)}
        />
      )}
    </PositionsArea>
  );
};

export const SoldPositionsTable = (props: PositionsTableProps) => (
  <OpenPositionsTable {...props} tableType="Sold" />
);

export const BoughtPositionsTable = (props: PositionsTableProps) => (
  <OpenPositionsTable {...props} tableType="Bought" />
);
