import { useTheme } from '@mui/material/styles';
import type { ColDef, GridApi } from 'ag-grid-community';
import { useMemo, useRef, useState } from 'react';
import { formatExpiryDate, type PositionsStoryRow, setting, type ThemeMode } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { useUserSettings } from '../../shell/account/page';
import { green, red, derivativeType as typeColours } from '../../ui/page';
import { DataGrid } from '../grid/DataGrid';
import { useTradingKeys } from '../tradingKeys';
import { NoPositions } from './NoPositions';
import { closedPositionKeys, PositionPopover, sideOf, type TradeMode } from './PositionPopover';
import { PositionsArea } from './positionsLayout';
import { rowIdOf, useLastFocusedCell } from './useKeptFocus';
import { usePositionOrders } from './usePositionOrders';
import { usePositionsView, useShownPositions } from './useShownPositions';

const toPaise = (rupees: number): number => Math.round(rupees * 100) / 100;

const closedRow = (story: PositionsStoryRow, isPnlHidden: boolean) => ({
  instrument: story.instrument,
  expiry: formatExpiryDate(story.expiry),
  strikePrice: Number(story.strikePrice),
  derivativeType: story.derivativeType,
  qty: story.closedBuyQuantity,
  pnl: isPnlHidden ? ('Hide' as const) : toPaise(story.realizedMtm),
  tradingSymbol: story.tradingSymbol,
  /** The primary's feed keeps the option's price under this id. */
  instrumentId: story.marketFeedId || story.instrumentId,
  sellAvg: toPaise(story.avgSellPrice),
  buyAvg: toPaise(story.avgBuyPrice),
});

type ClosedPositionRow = ReturnType<typeof closedRow>;
type ClosedColumn = ColDef<ClosedPositionRow>;

const number = { cellClass: 'number', headerClass: 'number' };
const price: ClosedColumn = { ...number, valueFormatter: ({ value }) => value.toFixed(2) };

/** Calls come first, from the lowest strike up, then puts, from the highest strike down. */
const closedColumns = (mode: ThemeMode): ClosedColumn[] => {
  const cellStyle: ClosedColumn['cellStyle'] = ({ data }) =>
    data && { color: typeColours[data.derivativeType](mode) };
  return [
    { field: 'instrument', headerName: 'Index' },
    { field: 'expiry', headerName: 'Expiry' },
    {
      field: 'strikePrice',
      headerName: 'Strike Price',
      ...number,
      cellStyle,
      sort: 'asc',
      sortIndex: 1,
      comparator: (one, other, { data }) => (data?.derivativeType === 'PE' ? other - one : one - other),
    },
    {
      field: 'derivativeType',
      headerName: 'CE/PE',
      cellClass: 'strong',
      cellStyle,
      sort: 'asc',
      sortIndex: 0,
    },
    { field: 'qty', headerName: 'Qty', ...number },
    { field: 'sellAvg', headerName: 'Sell Price', ...price },
    { field: 'buyAvg', headerName: 'Buy Price', ...price },
    {
      field: 'pnl',
      headerName: 'PnL',
      ...number,
      valueFormatter: ({ value }) => (value > 0 ? `+${value.toFixed(2)}` : (value.toFixed?.(2) ?? value)),
      cellStyle: ({ value }) => {
        if (value > 0) return { color: green.E1(mode) };
        return value < 0 ? { color: red.E1(mode) } : null;
      },
    },
  ];
};

const defaultColDef = { resizable: true, flex: 1 };

const idOf = ({ tradingSymbol }: ClosedPositionRow) => tradingSymbol;

interface ClosedPositionsTableProps {
  /** Whether this was the last positions grid that had the keyboard focus. */
  isActive: boolean;
  /** The keyboard has come into the grid. */
  onFocus: () => void;
}

/** The day's closed positions of the shown account. The keyboard opens them again. */
export const ClosedPositionsTable = ({ isActive, onFocus }: ClosedPositionsTableProps) => {
  const { palette } = useTheme();
  const { positionBroker } = useInstrumentStoreContext();
  const { data: settings } = useUserSettings();
  const story = useShownPositions(positionBroker.id);
  const view = usePositionsView(positionBroker.id);
  const { trade } = usePositionOrders();
  const area = useRef<HTMLDivElement>(null);
  const focusedCell = useLastFocusedCell(area);
  const [api, setApi] = useState<GridApi<ClosedPositionRow> | null>(null);
  const [popover, setPopover] = useState<{
    cell: HTMLElement;
    row: ClosedPositionRow;
    mode: TradeMode;
  } | null>(null);

  const isPnlHidden = setting(settings, 'hide_pnl');
  const rows = useMemo(
    () => story.filter(({ netQuantity }) => netQuantity === 0).map((row) => closedRow(row, isPnlHidden)),
    [story, isPnlHidden],
  );
  const columns = useMemo(() => closedColumns(palette.mode), [palette.mode]);

  useTradingKeys('closedPositions', ({ key, ctrlKey, metaKey, altKey }) => {
    const mode = closedPositionKeys[key];
    const cell = focusedCell.current;
    if (!isActive || !mode || !cell?.isConnected || ctrlKey || metaKey || altKey) return false;
    if (document.activeElement?.matches('input, textarea, select') && !key.startsWith('F')) return false;
    const row = api?.getRowNode(rowIdOf(cell))?.data;
    if (!row) return false;
    setPopover({ cell, row, mode });
    return true;
  });

  const reenterClosedPosition = ({ row, mode }: NonNullable<typeof popover>, quantity: number) => {
    const message = `User Re-entered Closed Position (${mode})`;
    trade(sideOf[mode], row.tradingSymbol, quantity, message);
  };
  return (
    <PositionsArea ref={area} onFocus={onFocus}>
      <DataGrid<ClosedPositionRow>
        rowData={rows}
        idOf={idOf}
        view={view}
        isAimedFromAfar
        columnDefs={columns}
        defaultColDef={defaultColDef}
        noRowsOverlayComponent={NoPositions}
        onGridReady={({ api: ready }) => setApi(ready)}
      />
      {popover && (
        <PositionPopover
          anchor={popover.cell}
          press={{ side: sideOf[popover.mode], tradingSymbol: popover.row.tradingSymbol, held: 0 }}
          mode={popover.mode}
          modeKeys={closedPositionKeys}
          setMode={(mode) => setPopover({ ...popover, mode })}
          target={popover.row}
          onConfirm={(quantity) => reenterClosedPosition(popover, quantity)}
          onClose={() => setPopover(null)}
        />
      )}
    </PositionsArea>
  );
};
