import type { ColDef } from 'ag-grid-community';
import { BrokersAlias, type ThemeMode } from '../../model';
import type { ReportedOrder } from '../../orderupdates/page';
import { readable } from '../../ui/page';
import { idColumn, numberColumn, symbolColumn, textColumn, timeColumn } from './bookColumns';
import { withExport } from './ExportHeader';
import { exportOrders } from './exportRows';
import { type OrderActions, OrderActionsCell } from './OrderActionsCell';
import { shownTime } from './orderTime';

const statusColours: Partial<Record<string, (mode: ThemeMode) => string>> = {
  pendingnew: readable.info,
  open: readable.info,
  new: readable.info,
  partiallyfilled: readable.warning,
  filled: readable.success,
  pendingreplace: readable.success,
  replaced: readable.success,
  complete: readable.success,
  cancelled: readable.error,
  rejected: readable.error,
  cancel: readable.error,
  reject: readable.error,
};

const exchangeTimeOf = ({ data }: { data?: ReportedOrder }) => data?.row.ExchangeTransactTime;

/** The columns for the orders of one broker kind. */
export const buildOrderBookColumns = (
  broker: BrokersAlias,
  mode: ThemeMode,
  actions: OrderActions,
): ColDef<ReportedOrder>[] => [
  { ...symbolColumn, headerName: 'Symbol', field: 'brokerSymbol' },
  { ...textColumn, headerName: 'Type', field: 'type' },
  { ...textColumn, headerName: 'Order Side', field: 'side' },
  { ...numberColumn, headerName: 'Quantity', field: 'quantity' },
  { ...numberColumn, headerName: 'Rem Qty', field: 'unfilled' },
  {
    ...numberColumn,
    headerName: 'Order Price',
    colId: 'price',
    // The average price of the fills or, before the first fill, the limit price.
    valueGetter: ({ data }) => data && (data.averagePrice || data.limitPrice),
    valueFormatter: ({ value }) => value?.toFixed(2),
    filter: false,
  },
  {
    ...textColumn,
    headerName: 'Status',
    field: 'status',
    minWidth: 130,
    cellStyle: ({ value }) => ({
      color: statusColours[String(value).toLowerCase()]?.(mode) ?? 'inherit',
    }),
  },
  {
    ...timeColumn,
    headerName: 'Date',
    field: 'placedAt',
    initialSort: 'desc',
    valueFormatter: ({ data }) => (data ? shownTime(data.placedAt, broker) : ''),
    filterValueGetter: ({ data }) => data && shownTime(data.placedAt, broker),
  },
  // XTS has short ids, and needs the room for one more column.
  { ...(broker === BrokersAlias.XTS ? textColumn : idColumn), headerName: 'OrderId', field: 'changeId' },
  { ...idColumn, headerName: 'Unique Id', field: 'tag' },
  {
    ...textColumn,
    headerName: 'Error Msg',
    field: 'reason',
    tooltip: ({ value }) => value,
  },
  {
    headerName: 'Actions',
    sortable: false,
    width: 130,
    // Keeps the buttons in reach on narrow screens.
    pinned: 'right',
    cellRenderer: OrderActionsCell,
    cellRendererParams: actions,
    ...withExport(exportOrders),
  },
  ...(broker === BrokersAlias.XTS
    ? [{ ...timeColumn, headerName: 'Exchange Transact Time', valueGetter: exchangeTimeOf }]
    : []),
];
