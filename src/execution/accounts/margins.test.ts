import { QueryClient } from '@tanstack/react-query';
import { expect, it } from 'vitest';
import { quoteKey } from '../../marketdata';
import { type BrokerAccount, type BrokersAlias, positionsStoryKey } from '../../model';
import { balanceKey, unrealizedMtmKey } from '../keys';
import { getBrokerWisePositions, getMargins } from './margins';

it.each<[BrokersAlias, unknown, string[]]>([
  [
    'xts',
    { RMSSubLimits: { cashAvailable: '100', netMarginAvailable: '80.25', marginUtilized: '20' } },
    ['100.0', '80.3', '20.0'],
  ],
  ['xts', undefined, ['0.0', '0.0', '0.0']],
  [
    'Upstox',
    { data: { data: { equity: { available_margin: 70, used_margin: 30 } } } },
    ['100.0', '70.0', '30.0'],
  ],
  ['AngleOne', { data: { data: { availablecash: '70', utiliseddebits: '30' } } }, ['100.0', '70.0', '30.0']],
  [
    'Zerodha',
    { data: { data: { equity: { available: { cash: 100, live_balance: 70 }, utilised: { debits: 30 } } } } },
    ['100.0', '70.0', '30.0'],
  ],
  [
    'multitrade',
    { data: { data: { DEPOSIT: { available: { cash: 100 }, net: 70, utilized: { debits: 30 } } } } },
    ['100.0', '70.0', '30.0'],
  ],
  [
    'Greek',
    { data: { response: { data: { availFund: 100, utilizedFund: 30 } } } },
    ['100.0', '70.0', '30.0'],
  ],
  [
    'Kambala',
    { data: { cash: '50000', collateral: '20000', marginused: '30000' } },
    ['70000.0', '40000.0', '30000.0'],
  ],
  ['Kambala', { data: { data: { cash: '1', daycash: '2' } } }, ['3.0', '3.0', '0.0']],
  ['Kotak', { data: { Net: '100000', MarginUsed: '25000' } }, ['125000.0', '100000.0', '25000.0']],
  ['PaperTrade', undefined, ['9999999999', '9999999999', '0']],
])('reads the margins of a %s account from %j', (brokerName, funds, [total, available, utilized]) => {
  const cache = new QueryClient();
  cache.setQueryData(balanceKey(7), funds as Record<string, unknown>);
  expect(getMargins(cache, { id: 7, brokerName })).toEqual({ total, available, utilized });
});

it('values the open positions of each account, leaves flat ones at 0 and takes no secret along', () => {
  const secrets = {
    password: 'secret',
    totp_secret: 'secret',
    token: { interactive_token: 'secret' },
    proxyConfig: { host: 'proxy', port: 1, username: 'secret', password: 'secret' },
  };
  const cache = new QueryClient();
  const open = { tradingSymbol: 'NIFTY 11AUG2026 CE 24500', netQuantity: -65, marketFeedId: 101 };
  const flat = { tradingSymbol: 'NIFTY 11AUG2026 PE 24500', netQuantity: 0, marketFeedId: 102 };
  cache.setQueryData(positionsStoryKey(7), { data: [open, flat] } as never);
  cache.setQueryData(quoteKey(101), 112.5);
  cache.setQueryData(unrealizedMtmKey(open.tradingSymbol, 7), -650);
  cache.setQueryData(unrealizedMtmKey(flat.tradingSymbol, 7), 99);

  const accounts = [
    { id: 8, brokerName: 'xts' },
    { id: 7, brokerName: 'xts', multiplier: 2, ...secrets },
  ] as BrokerAccount[];
  const [empty, account] = getBrokerWisePositions(accounts, cache);
  expect(JSON.stringify(account)).not.toContain('secret');
  expect(empty).toMatchObject({
    brokerId: 8,
    positions: [],
    isUnread: true,
    mtm: null,
    multiplier: 0,
    nifty_multiplier: null,
  });
  expect(account).toMatchObject({ multiplier: 2, isUnread: false });
  expect(account?.positions).toEqual([
    { ...open, marketFeedId: undefined, ltp: 112.5, pnl: -650 },
    { ...flat, marketFeedId: undefined, ltp: 0, pnl: 0 },
  ]);
});
