// @vitest-environment jsdom
import { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { orderBookKey } from '../../execution';
import {
  applyDeploymentSettings,
  type BrokerAccount,
  brokerAccountsKey,
  type DeploymentSettings,
  positionsStoryKey,
  primaryBrokerKey,
  userSettingsKey,
} from '../../model';
import { clearAllLocalStorageData } from '../../model/page';
import { writeSlTarget } from '../../orderupdates/page';
import { ruleDescriptionsKey } from '../keys';
import { scheduledExits } from './countArmed';
import { watchedUntil } from './watchedUntil';

const PRIMARY = { id: 1, role: 'primary', brokerName: 'xts', copyTradeStatus: 1 } as unknown as BrokerAccount;
const WEEKLY = 41;
const MONTHLY = 42;
let cache: QueryClient;

beforeEach(() => {
  applyDeploymentSettings({ model: { storeHashKey: '0123456789ABCDEF0123' } } as DeploymentSettings);
  cache = new QueryClient();
  cache.setQueryData(primaryBrokerKey, PRIMARY);
  cache.setQueryData(brokerAccountsKey, { data: [PRIMARY] });
  const data = [
    { netQuantity: -65, instrumentId: WEEKLY, expiry: '11AUG2026' },
    { netQuantity: 65, instrumentId: MONTHLY, expiry: '25AUG2026' },
    { netQuantity: 0, instrumentId: 43, expiry: '29SEP2026' },
  ];
  cache.setQueryData(positionsStoryKey(1), { data } as never);
});
afterEach(() => clearAllLocalStorageData());

const arm = (kind: 'sl' | 'target', id: number) =>
  writeSlTarget(cache, kind, id, { value: '150.00', trailing: false, isManual: true, qty: null });
const addRule = () =>
  cache.setQueryData(ruleDescriptionsKey, [{ desc: '', queryKey: ['Rules', 'Straddle'], strike: '' }]);
const stopAtBroker = (OrderStatus: string) => {
  arm('sl', WEEKLY);
  cache.setQueryData(userSettingsKey, { sl_broker: 1 });
  const order = { OrderType: 'StopLimit', OrderStopPrice: 150, ExchangeInstrumentID: WEEKLY, OrderStatus };
  cache.setQueryData(orderBookKey(1), { data: { result: [order] } } as never);
};

it.each<[what: string, arm: () => void, day: string | null]>([
  ['nothing is armed', () => {}, null],
  ['a stop loss is, on a position', () => arm('sl', WEEKLY), '2026-08-11'],
  ['a target is', () => arm('target', MONTHLY), '2026-08-25'],
  ['a stop loss is left of a closed position', () => arm('sl', 43), null],
  ['the stop loss stands at the broker', () => stopAtBroker('New'), null],
  ['the broker has refused it', () => stopAtBroker('Rejected'), '2026-08-11'],
  ['a rule runs', addRule, '2026-08-25'],
  ['an exit is scheduled', () => Object.assign(scheduledExits(cache), { count: 1 }), '2026-08-25'],
  [
    'it is all on paper',
    () => {
      cache.setQueryData(userSettingsKey, { isPaperMode: 1 });
      addRule();
    },
    null,
  ],
])('tells how long positions lose something with the program: %s', (_, prepare, day) => {
  prepare();
  expect(watchedUntil(cache, PRIMARY)).toBe(day ? new Date(`${day}T15:30`).getTime() : 0);
});
