import { QueryClient } from '@tanstack/react-query';
import { expect, it, vi } from 'vitest';
import { orderBookKey } from '../../execution';
import type { BrokerAccount } from '../../model';
import { memoryOf } from '../duties/memory';
import { positionsKey } from '../keys';
import { xtsFormat } from '../streams/xtsFormat';
import { CachedBooks } from './cachedBooks';

vi.mock('../../model/page', async (original) => ({
  ...(await original<object>()),
  loadedInstruments: () => ({}),
}));

const CALL = 'NIFTY 18AUG2026 CE 24500';

it('knows that positions lack a fill of which the line has told, though the order book is older', () => {
  const cache = new QueryClient();
  const option = { TradingSymbol: CALL, ProductType: 'NRML' };
  const order = {
    AppOrderID: 500,
    OrderSide: 'BUY',
    OrderStatus: 'New',
    OrderQuantity: 130,
    LeavesQuantity: 130,
  };
  const position = { Quantity: -130, OpenBuyQuantity: 0, OpenSellQuantity: 130, ExchangeSegment: 'NSEFO' };
  cache.setQueryData(orderBookKey(1), { data: { result: [{ ...option, ...order }] } });
  cache.setQueryData(positionsKey(1), { data: { result: { positionList: [{ ...option, ...position }] } } });
  const refetch = { orderBook: vi.fn(), tradeBook: vi.fn(), positions: vi.fn(), balance: vi.fn() };
  const books = new CachedBooks(cache, { id: 1, brokerName: 'xts' } as BrokerAccount, xtsFormat, refetch);
  expect(books.lacks(CALL)).toBe(false);
  memoryOf(cache, 1).filledOrders.add('500');
  expect(books.lacks(CALL)).toBe(true);
  books.end();
});
