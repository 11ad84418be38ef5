import type { GridApi } from 'ag-grid-community';
import { beforeEach, expect, it, vi } from 'vitest';
import { ordersIn, type ReportedOrder } from '../../orderupdates/page';
import { downloadSheet } from '../export/downloadSheet';
import type { NormalizedTrade } from '../records';
import { exportOrders, exportTrades } from './exportRows';

vi.mock('../export/downloadSheet', () => ({ downloadSheet: vi.fn() }));
vi.mock(import('../../model'), async (original) => ({
  ...(await original()),
  now: () => new Date('2026-08-10T09:05:07').getTime(),
}));

/** A grid that shows these rows, sorted by these columns. */
const gridOf = <Row>(rows: Row[], ...sorted: string[]) =>
  ({
    forEachNodeAfterFilterAndSort: (visit: (node: { data: Row }) => void) =>
      rows.forEach((data) => void visit({ data })),
    getColumnState: () =>
      ['symbol', 'LastExecutionTransactTime'].map((colId) => ({
        colId,
        sort: sorted.includes(colId) ? 'asc' : null,
      })),
  }) as unknown as GridApi<Row>;

const lastFile = () => vi.mocked(downloadSheet).mock.lastCall!;
beforeEach(() => vi.clearAllMocks());

const row = { quantity: '130', average_price: '0.00', price: '101.5', order_id: 1234567890123 };
const [order] = ordersIn([row], 'multitrade') as [ReportedOrder];

it('exports orders as they are shown, their own prices only once they are filled', () => {
  exportOrders(gridOf([order, { ...order, averagePrice: 101.456 }]));
  const [fileName, { name, rows }] = lastFile();
  expect([fileName, name]).toEqual(['OrderBook_20260810_090507.xlsx', 'Orders']);
  const place = (header: string) => rows[0]!.indexOf(header);
  expect(rows.slice(1).map((row) => row[place('Order Price')])).toEqual([
    undefined,
    { value: 101.46, format: '0.00' },
  ]);
  expect(rows[1]![place('Quantity')]).toBe(130);
  expect(rows[1]![place('Order ID')]).toBe('1234567890123');
  expect(place('Exchange Transact Time')).toBe(-1);

  exportOrders(gridOf([order, { ...order, row: { ExchangeTransactTime: '09:00' } }]));
  expect(lastFile()[1].rows.map((row) => row[8])).toEqual(['Exchange Transact Time', undefined, '09:00']);
});

it.each([
  [[], 'TradeBook_20260810_090507.xlsx'],
  [
    ['LastExecutionTransactTime', 'symbol'],
    'TradeBook_20260810_090507_sorted_by_symbol_LastExecutionTransactTime.xlsx',
  ],
])('names the trades sorted by %o', (sorted, fileName) => {
  const trade: NormalizedTrade = { Broker: 'Zerodha', OrderAverageTradedPrice: 0 };
  exportTrades(gridOf([trade], ...sorted));
  expect(lastFile()[0]).toBe(fileName);
  expect(lastFile()[1].rows[1]![3]).toBeUndefined();
});
