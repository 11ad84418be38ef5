import { expect, it, vi } from 'vitest';
import type { BrokersAlias } from '../../model';
import { rowsOf, transformOrderData } from '../../orderupdates/page';
import { transformTradeBookData } from './tradeFields';

it.each<[BrokersAlias, row: Record<string, unknown>, order: object]>([
  ['Greek', { side: 2, order_type: 4 }, { OrderSide: 'SELL', OrderType: 'SLM' }],
  ['Greek', { side: '1', order_type: '1' }, { OrderSide: 'BUY', OrderType: 'LIMIT' }],
  ['Kambala', { trantype: 'S', prctyp: 'LMT' }, { OrderSide: 'SELL', OrderType: 'LIMIT', LeavesQuantity: 0 }],
  [
    'Kambala',
    { qty: '150', fillshares: '75', prctyp: 'SL-LMT' },
    { LeavesQuantity: 75, OrderType: 'SL-LMT' },
  ],
  ['Kambala', { cname: '', tsym: 'SENSEX2681380000PE' }, { symbol: 'SENSEX2681380000PE' }],
  ['AngleOne', { unfilledshares: 0, unFldSz: '65' }, { LeavesQuantity: 0 }],
  ['AngleOne', { unFldSz: '65' }, { LeavesQuantity: '65' }],
  ['Kambala', { qty: 150 }, { LeavesQuantity: 150, OrderQuantity: 150 }],
  ['PaperTrade', { instrument_token: '7', tag: null }, { instrument_token: '7', instrumentId: '7' }],
])('reads an order of %s: %o', (broker, row, order) => {
  expect(transformOrderData([row], broker)[0]).toMatchObject({ Broker: broker, ...order });
});

it('leaves out what a row lacks', () => {
  expect(transformOrderData([{ status: 'open', tag: null }], 'Zerodha')).toEqual([
    { Broker: 'Zerodha', OrderStatus: 'open' },
  ]);
});

it.each<[BrokersAlias, row: Record<string, unknown>, trade: object]>([
  ['Greek', { side: 1, order_status: 'Traded' }, { OrderSide: 'BUY', orderStatus: 'Traded' }],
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
  ['Zerodha', undefined, 0],
])('finds the rows of a book of %s: %o', (broker, book, count) => {
  expect(rowsOf(book, broker)).toHaveLength(count);
});

it('shows no rows of an unknown broker', () => {
  const error = vi.spyOn(console, 'error').mockReturnValue();
  expect(transformOrderData([{}], 'Other' as BrokersAlias)).toEqual([]);
  expect(error).toHaveBeenCalledWith('No field mapping found for broker: Other');
});
