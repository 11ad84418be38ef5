import type { ColDef } from 'ag-grid-community';
import type { NormalizedTrade } from '../records';
import { idColumn, numberColumn, symbolColumn, textColumn, timeColumn } from './bookColumns';
import { withExport } from './ExportHeader';
import { exportTrades } from './exportRows';
import { shownTime } from './orderTime';

const shownTimeOf = ({ data }: { data?: NormalizedTrade }): string =>
  data ? shownTime(String(data.LastExecutionTransactTime ?? ''), data.Broker) : '';

export const tradeBookColumns: ColDef<NormalizedTrade>[] = [
  { ...symbolColumn, headerName: 'Symbol', field: 'symbol' },
  { ...textColumn, headerName: 'Product Type', field: 'ProductType', minWidth: 125 },
  { ...textColumn, headerName: 'Order Side', field: 'OrderSide', minWidth: 105 },
  {
    ...numberColumn,
    headerName: 'Trade Price',
    field: 'OrderAverageTradedPrice',
    valueFormatter: ({ value }) => (Number(value) ? Number(value).toFixed(2) : ''),
  },
  { ...numberColumn, headerName: 'Traded Quantity', field: 'tradedQty', minWidth: 140 },
  { ...numberColumn, headerName: 'Quantity', field: 'OrderQuantity', minWidth: 100 },
  { ...textColumn, headerName: 'Order Status', field: 'orderStatus', minWidth: 120 },
  {
    ...timeColumn,
    headerName: 'Date',
    field: 'LastExecutionTransactTime',
    initialSort: 'desc',
    valueFormatter: shownTimeOf,
    filterValueGetter: shownTimeOf,
  },
  { ...idColumn, headerName: 'OrderId', field: 'AppOrderID', filter: false, ...withExport(exportTrades) },
];
