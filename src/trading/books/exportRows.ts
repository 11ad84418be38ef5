import type { GridApi } from 'ag-grid-community';
import dayjs from 'dayjs';
import { now } from '../../model';
import type { BrokerValue } from '../../orderupdates';
import type { ReportedOrder } from '../../orderupdates/page';
import { type Cell, downloadSheet, type SpreadsheetPage } from '../export/downloadSheet';
import { shownRows } from '../grid/gaps';
import type { NormalizedTrade } from '../records';

/** Each header, from the left, with what its column shows of a row. */
type Columns<Row> = Record<string, (row: Row) => Cell>;

/** Brokers send numbers as text as well; a spreadsheet adds up only numbers. */
const quantity = (value: BrokerValue | undefined): Cell =>
  value === undefined || value === '' || Number.isNaN(Number(value)) ? value : Number(value);

const price = (value: BrokerValue | undefined): Cell =>
  Number(value) ? { value: Number(Number(value).toFixed(2)), format: '0.00' } : undefined;

/** Ids are exported as text, because a spreadsheet rounds long numbers. */
const id = (value: BrokerValue | undefined): Cell => value?.toString();

/** Only XTS and Kambala send the exchange's time. */
const exchangeTime = ({ row }: ReportedOrder) => (row.ExchangeTransactTime ?? row.exch_tm) as Cell;

const orderColumns = (orders: readonly ReportedOrder[]): Columns<ReportedOrder> => ({
  Symbol: (order) => order.brokerSymbol,
  Type: (order) => order.type,
  'Order Side': (order) => order.side,
  Quantity: (order) => order.quantity,
  'Remaining Quantity': (order) => order.unfilled,
  'Order Price': (order) => price(order.averagePrice),
  Status: (order) => order.status,
  Date: (order) => order.placedAt,
  ...(orders.some(exchangeTime) && { 'Exchange Transact Time': exchangeTime }),
  'Order ID': (order) => order.changeId,
  'Error Message': (order) => order.reason,
});

const tradeColumns: Columns<NormalizedTrade> = {
  Symbol: (trade) => trade.symbol,
  'Product Type': (trade) => trade.ProductType,
  'Order Side': (trade) => trade.OrderSide,
  'Trade Price': (trade) => price(trade.OrderAverageTradedPrice),
  'Traded Quantity': (trade) => quantity(trade.tradedQty),
  Quantity: (trade) => quantity(trade.OrderQuantity),
  'Order Status': (trade) => trade.orderStatus,
  Date: (trade) => trade.LastExecutionTransactTime,
  'Order ID': (trade) => id(trade.AppOrderID),
};

const sheetOf = <Row>(name: string, rows: readonly Row[], columns: Columns<Row>): SpreadsheetPage => ({
  name,
  rows: [Object.keys(columns), ...rows.map((row) => Object.values(columns).map((cell) => cell(row)))],
  widths: Object.keys(columns).map(() => 25),
});

/** The rows that pass the grid's filters, in the order in which they are shown, on all pages. */
const exportedRows = <Row>(grid: GridApi<Row>): Row[] => shownRows(grid).flatMap(({ data }) => data ?? []);

const timeOfExport = (): string => dayjs(now()).format('YYYYMMDD_HHmmss');

export const exportOrders = (grid: GridApi<ReportedOrder>): Promise<void> => {
  const orders = exportedRows(grid);
  return downloadSheet(`OrderBook_${timeOfExport()}.xlsx`, sheetOf('Orders', orders, orderColumns(orders)));
};

export const exportTrades = (grid: GridApi<NormalizedTrade>): Promise<void> => {
  const sorted = grid.getColumnState().flatMap(({ colId, sort }) => (sort ? [colId] : []));
  const suffix = sorted.length > 0 ? `_sorted_by_${sorted.join('_')}` : '';
  return downloadSheet(
    `TradeBook_${timeOfExport()}${suffix}.xlsx`,
    sheetOf('Trades', exportedRows(grid), tradeColumns),
  );
};
