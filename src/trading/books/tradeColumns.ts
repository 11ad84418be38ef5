import type { ColDef } from 'ag-grid-community';
import type { NormalizedTrade } from '../records';
import { numberColumn, textColumn } from './bookColumns';
import { withExport } from './ExportHeader';
import { exportTrades } from './exportRows';

export const tradeBookColumns: ColDef<NormalizedTrade>[] = [
  { ...textColumn, headerName: 'Symbol', field: 'symbol', minWidth: 230 },
  { ...textColumn, headerName: 'Product Type', field: 'ProductType' },
  { ...textColumn, headerName: 'Order Side', field: 'OrderSide' },
  {
    ...numberColumn,
    headerName: 'Trade Price',
    field: 'OrderAverageTradedPrice',
    valueFormatter: ({ value }) => (Number(value) ? Number(value).toFixed(2) : ''),
  },
  { ...numberColumn, headerName: 'Traded Quantity', field: 'tradedQty', minWidth: 145 },
  { ...numberColumn, headerName: 'Quantity', field: 'OrderQuantity' },
  { ...textColumn, headerName: 'Order Status', field: 'orderStatus' },
  {
    ...textColumn,
    headerName: 'Date',
    field: 'LastExecutionTransactTime',
    initialSort: 'desc',
    minWidth: 180,
  },
  { ...textColumn, headerName: 'OrderId', field: 'AppOrderID', filter: false, ...withExport(exportTrades) },
];
