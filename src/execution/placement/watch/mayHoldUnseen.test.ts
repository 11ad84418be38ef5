import { QueryClient } from '@tanstack/react-query';
import { expect, it } from 'vitest';
import {
  BrokersAlias,
  type PositionsStoryRow,
  positionsStoryKey,
  primaryBrokerKey,
  userSettingsKey,
} from '../../../model';
import { CALL, emptyBook, primaryAccount } from '../../testing/market';
import { type ListedOrder, registerOrderBook } from '../underway/accountOrders';
import { mayHoldUnseen } from './mayHoldUnseen';

it.each([
  { what: 'is in the order book a moment later', isListed: true },
  { what: 'never comes into the order book: it was carried overnight', isListed: false },
])('a sale that the positions of the primary show already $what', async ({ isListed }) => {
  const cache = new QueryClient();
  cache.setQueryData(primaryBrokerKey, { ...primaryAccount(), isPaperTrade: false });
  const row = { tradingSymbol: CALL, closedSellQuantity: 195 } as PositionsStoryRow;
  cache.setQueryData(positionsStoryKey(1), { data: [row] });
  const sale = { tradingSymbol: CALL, side: 'SELL' } as const;
  const sales: ListedOrder[] = [
    { ...sale, id: '1', quantity: 65, unfilled: 0 },
    { ...sale, id: '2', quantity: 130, unfilled: 130 },
  ];
  registerOrderBook(cache, 1, { ...emptyBook, ofToday: () => sales });
  registerOrderBook(cache, 2, emptyBook);
  const entry = { accountId: 2, tradingSymbol: CALL, ofPrimary: CALL, side: 'SELL' } as const;
  const answer = mayHoldUnseen(cache, entry);
  if (isListed) setTimeout(() => Object.assign(sales[1]!, { unfilled: 0 }), 100);
  expect(await answer).toBe(!isListed);
});

it.each([
  { filter: 'Net Wise', isNetWise: 1, brokerName: BrokersAlias.XTS, isMissed: false },
  { filter: 'Day Wise', isNetWise: 0, brokerName: BrokersAlias.XTS, isMissed: true },
  // The trader has chosen the filter with another primary.
  { filter: 'Day Wise', isNetWise: 0, brokerName: BrokersAlias.Zerodha, isMissed: false },
] as const)(
  '$filter, $brokerName: an option that the primary has not traded is missed: $isMissed',
  async (given) => {
    const cache = new QueryClient();
    cache.setQueryData(primaryBrokerKey, { ...primaryAccount(), brokerName: given.brokerName });
    cache.setQueryData(userSettingsKey, { isNetWise: given.isNetWise });
    registerOrderBook(cache, 2, emptyBook);
    const entry = { accountId: 2, tradingSymbol: CALL, ofPrimary: CALL, side: 'SELL' } as const;
    expect(await mayHoldUnseen(cache, entry)).toBe(given.isMissed);
  },
);
