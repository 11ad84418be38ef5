import { QueryClient } from '@tanstack/react-query';
import { expect, it } from 'vitest';
import type { OrderRequest } from '../../../gateway';
import { PAPER_ACCOUNT_ID } from '../../../model';
import { orderBookKey } from '../../keys';
import { CALL } from '../../testing/market';
import { appendPaperOrderToBook, leftOnPaper } from './paperOrder';

it('takes out each order that is refused, though others have gone before it', () => {
  const cache = new QueryClient();
  const order = { tradingSymbol: CALL, orderSide: 'SELL', orderType: 'MARKET' } as OrderRequest;
  const ends = [65, 130, 195].map((orderQuantity) =>
    appendPaperOrderToBook({ ...order, orderQuantity }, cache),
  );
  for (const end of ends) end();
  expect(cache.getQueryData(orderBookKey(PAPER_ACCOUNT_ID))?.data).toEqual({ data: [] });
});

it('closes nothing of an entry that has just been refused, though the positions still show it', () => {
  const cache = new QueryClient();
  const entry = { tradingSymbol: CALL, orderSide: 'SELL', orderType: 'MARKET', orderQuantity: 65 };
  appendPaperOrderToBook(entry as OrderRequest, cache)();
  expect(leftOnPaper(cache, { tradingSymbol: CALL, orderSide: 'BUY' })).toBe(0);
});
