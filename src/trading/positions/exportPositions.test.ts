import { QueryClient } from '@tanstack/react-query';
import { expect, it } from 'vitest';
import { mtmKey, unrealizedMtmKey } from '../../execution';
import { quoteKey } from '../../marketdata';
import { positionsStoryKey } from '../../model';
import { positionOf } from '../../rules/testing/positions';
import { positionsSheet } from './exportPositions';

const sold = positionOf('NIFTY 18AUG2026 CE 24500', -130, { avgSellPrice: 100.333, openTradePrice: 100.33 });
const closed = positionOf('NIFTY 18AUG2026 PE 24400', 0, {
  closedBuyQuantity: 65,
  closedSellQuantity: 65,
  avgBuyPrice: 40,
  avgSellPrice: 50.5,
  openTradePrice: 0,
  realizedMtm: 682.5,
});

it('lays out the sums of the account above its positions', () => {
  const cache = new QueryClient();
  cache.setQueryData(positionsStoryKey(1), { data: [sold, closed] });
  cache.setQueryData(mtmKey(1), { data: 1725.789 });
  cache.setQueryData(quoteKey(24_500), 92.3);
  cache.setQueryData(unrealizedMtmKey(sold.tradingSymbol, 1), 1043.289);
  cache.setQueryData(unrealizedMtmKey(closed.tradingSymbol, 1), -5278);
  const [date, ...rows] = positionsSheet(cache, { id: 1, interactiveUserId: 'AB12' });
  expect(date?.[0]).toBe('Date');
  expect(rows).toEqual([
    ['Broker', 'AB12'],
    ['Overall', 'MTM', 'Realized MTM', 'UnRealized MTM', '', 'Net Qty', 'Total Sell Qty', 'Total Buy Qty'],
    ['', 1725.79, 682.5, 1043.29, '', -130, 195, 65],
    [],
    [],
    [],
    [],
    [
      'Instrument',
      ...['LTP', 'PnL', 'Net Qty', 'Net Avg', 'Buy Qty', 'Buy Avg Price', 'Buy Value', 'Sell Qty'],
      ...['Sell Avg Price', 'Sell Value', 'Net Value', 'Total Turnover', 'Realized MTM', 'UnRealized MTM'],
    ],
    [
      sold.tradingSymbol,
      92.3,
      1043.29,
      -130,
      100.33,
      0,
      0,
      0,
      130,
      100.33,
      13043.29,
      -11999,
      13043.29,
      0,
      1043.29,
    ],
    [closed.tradingSymbol, 0, 682.5, 0, 0, 65, 40, 2600, 65, 50.5, 3282.5, 0, 5882.5, 682.5, 0],
  ]);
});
