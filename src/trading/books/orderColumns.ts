import type { ColDef } from 'ag-grid-community';
import { BrokersAlias, type ThemeMode } from '../../model';
import type { BrokerValue, NormalizedOrder } from '../../orderupdates';
import { readable } from '../../ui/page';
import { idColumn, numberColumn, symbolColumn, textColumn, timeColumn } from './bookColumns';
import { withExport } from './ExportHeader';
import { exportOrders } from './exportRows';
import { type OrderActions, OrderActionsCell } from './OrderActionsCell';
import { shownOrderTime } from './orderTime';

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

const statusColour = (status: BrokerValue | undefined, mode: ThemeMode): string | undefined =>
  statusColours[String(status).toLowerCase()]?.(mode);

/** The price at which an order was filled, or may be. */
const shownPrice = ({ OrderAverageTradedPrice, OrderPrice }: NormalizedOrder): number =>
  Number(OrderAverageTradedPrice) || Number(OrderPrice) || 0;

/** The columns for the orders of one broker kind. */
export const buildOrderBookColumns = (
  broker: BrokersAlias,
  mode: ThemeMode,
  actions: OrderActions,
): ColDef<NormalizedOrder>[] => [
  { ...symbolColumn, headerName: 'Symbol', field: 'symbol' },
  { ...textColumn, headerName: 'Type', field: 'OrderType' },
  { ...textColumn, headerName: 'Order Side', field: 'OrderSide' },
  { ...numberColumn, headerName: 'Quantity', field: 'OrderQuantity' },
  { ...numberColumn, headerName: 'Rem Qty', field: 'LeavesQuantity' },
  {
    ...numberColumn,
    headerName: 'Order Price',
    colId: 'OrderAverageTradedPrice',
    valueGetter: ({ data }) => data && shownPrice(data),
    valueFormatter: ({ value }) => value?.toFixed(2),
    filter: false,
  },
  {
    ...textColumn,
    headerName: 'Status',
    field: 'OrderStatus',
    minWidth: 130,
    cellStyle: ({ value }) => ({ color: statusColour(value, mode) ?? 'inherit' }),
  },
  {
    ...timeColumn,
    headerName: 'Date',
    field: 'OrderGeneratedDateTime',
    initialSort: 'desc',
    valueFormatter: ({ data }) => (data ? String(shownOrderTime(data)) : ''),
    filterValueGetter: ({ data }) => data && shownOrderTime(data),
  },
  // XTS has short ids, and needs the room for one more column.
  { ...(broker === BrokersAlias.XTS ? textColumn : idColumn), headerName: 'OrderId', field: 'AppOrderID' },
  { ...idColumn, headerName: 'Unique Id', field: 'orderUniqueIdentifier' },
  {
    ...textColumn,
    headerName: 'Error Msg',
    field: 'CancelRejectReason',
    tooltip: ({ value }) => value,
  },
  {
    headerName: 'Actions',
    sortable: false,
    width: 130,
    // In reach on narrow screens, too.
    pinned: 'right',
    cellRenderer: OrderActionsCell,
    cellRendererParams: actions,
    ...withExport(exportOrders),
  },
  ...(broker === BrokersAlias.XTS
    ? [{ ...timeColumn, headerName: 'Exchange Transact Time', field: 'ExchangeTransactTime' as const }]
    : []),
];
