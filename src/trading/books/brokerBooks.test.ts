import { expect, it } from 'vitest';
import type { BrokersAlias } from '../../model';
import { ordersIn, rowsOf } from '../../orderupdates/page';
import { tradeBookColumns } from './tradeColumns';
import { transformTradeBookData } from './tradeFields';

it.each<[BrokersAlias, row: Record<string, unknown>, order: object]>([
  ['xts', { OrderStatus: 'PendingReplace' }, { state: 'busy' }],
  ['multitrade', { status: 'unknown' }, { state: 'open' }],
  ['Greek', { side: 2, order_type: 4 }, { side: 'SELL', type: 'SLM' }],
  ['Greek', { side: '1', order_type: '1' }, { side: 'BUY', type: 'LIMIT' }],
  ['Greek', { order_status: 'Cancelled', qty: 130, pending_qty: 0 }, { unfilled: 130 }],
  ['Kambala', { trantype: 'S', prctyp: 'LMT' }, { side: 'SELL', type: 'LIMIT', unfilled: 0 }],
  ['Kambala', { qty: '150', fillshares: '75', prctyp: 'SL-LMT' }, { unfilled: 75, type: 'SL-LMT' }],
  ['Kambala', { prctyp: 'LMT', rprc: '90' }, { stopPrice: 0 }],
  ['Kambala', { prctyp: 'SL-LMT', rprc: '90', status: 'OPEN' }, { stopPrice: 90 }],
  ['Kambala', { rprc: '90', status: 'TRIGGER_PENDING' }, { stopPrice: 90 }],
  ['Kambala', { cname: '', tsym: 'SENSEX2681380000PE' }, { brokerSymbol: 'SENSEX2681380000PE' }],
  ['AngleOne', { quantity: '130', filledshares: '65' }, { unfilled: 65 }],
  ['Kotak', { trnsTp: 'BUY', prcTp: 'L' }, { side: 'BUY', type: 'L' }],
  ['Zerodha', { quantity: 130, pending_quantity: 65, status: 'OPEN' }, { unfilled: 65, status: 'OPEN' }],
  ['PaperTrade', { instrument_token: '7', tag: null, status: 'New' }, { instrumentId: '7', state: 'open' }],
])('reads an order of %s: %o', (broker, row, order) => {
  expect(ordersIn([row], broker)[0]).toMatchObject(order);
});

it.each<[BrokersAlias, row: Record<string, unknown>, trade: object]>([
  ['Greek', { side: 1, order_status: 'Traded' }, { OrderSide: 'BUY', orderStatus: 'Traded' }],
  ['Greek', { qty: 130, pending_qty: 0, disclosed_qty: 0 }, { tradedQty: 130 }],
  ['Greek', { qty: 130, pending_qty: 65, disclosed_qty: 0 }, { tradedQty: 65 }],
  [
    'Kambala',
    { status: 'OPEN', fillshares: '0', flqty: '50', avgprc: '0.00', flprc: '', prc: '101.5', prd: 'M' },
    { orderStatus: 'COMPLETE', tradedQty: '50', price: '101.5', ProductType: 'M' },
  ],
  ['Kambala', { fillshares: '130', flqty: '65' }, { tradedQty: '65' }],
  ['Kambala', { avgprc: '0.00', trantype: 'B' }, { OrderAverageTradedPrice: '0.00', OrderSide: 'BUY' }],
  [
    'PaperTrade',
    { status: 'Cancelled', exchange: 'NSEFO' },
    { orderStatus: 'Cancelled', ProductType: 'NSEFO' },
  ],
])('reads a trade of %s: %o', (broker, row, trade) => {
  expect(transformTradeBookData([row], broker)[0]).toMatchObject(trade);
});

it.each<[BrokersAlias, book: unknown, count: number]>([
  ['xts', { result: [{}, {}] }, 2],
  ['xts', { data: [{}] }, 0],
  ['Kambala', [{}], 1],
  ['Upstox', { data: [{}, {}] }, 2],
  ['Upstox', { data: 'none' }, 0],
  ['Zerodha', { data: [null, {}] }, 1],
  ['Zerodha', undefined, 0],
])('finds the rows of a book of %s: %o', (broker, book, count) => {
  expect(rowsOf(book, broker)).toHaveLength(count);
});

it.each<[BrokersAlias, row: Record<string, unknown>, shown: string]>([
  ['PaperTrade', { order_timestamp: '2026-08-10T08:30:00.000Z' }, '10 Aug 2026, 02:00:00 pm'],
  ['Greek', { lu_time_exchange: 1_786_350_600 }, '10 Aug 2026, 02:00:00 pm'],
  ['Zerodha', { fill_timestamp: '2026-08-10 14:00:00' }, '2026-08-10 14:00:00'],
  ['Zerodha', {}, ''],
])("shows a trade of %s by India's clock: %o", (broker, row, shown) => {
  const [data] = transformTradeBookData([row], broker);
  const column = tradeBookColumns.find(({ field }) => field === 'LastExecutionTransactTime')!;
  expect((column.valueFormatter as (cell: object) => string)({ data })).toBe(shown);
});
