// @vitest-environment jsdom
import { QueryClient } from '@tanstack/react-query';
import { beforeEach, expect, it } from 'vitest';
import { applyDeploymentSettings, type DeploymentSettings, userSettingsKey } from '../../model';
import {
  atmSlTargetKey,
  type ChurningRule,
  churningRulesKey,
  type PairRule,
  type RuleDescription,
  type RuleKind,
  ruleDescriptionsKey,
  type TimeBasedEntryRule,
  timeBasedEntryRulesKey,
} from '../../rules';
import { pairRulesKey } from '../../rules/keys';
import { defaultsFor, reasonToStay } from './changeInstrument';

beforeEach(() => applyDeploymentSettings({ model: { storeHashKey: 'test' } } as DeploymentSettings));

const timeEntries = (cache: QueryClient, ...areMade: boolean[]) =>
  cache.setQueryData(
    timeBasedEntryRulesKey,
    areMade.map((isApplied) => ({ isApplied }) as TimeBasedEntryRule),
  );
const lineOf = (kind: RuleKind): RuleDescription => ({ queryKey: ['Rules', kind], desc: '', strike: '' });

const LIMIT = "You're not able to change instruments while Atm SL/Target is active";
const RULE = "You're not able to change instruments while rule is active";

it.each<[string, (cache: QueryClient) => unknown, string | undefined]>([
  ['no rule', () => {}, undefined],
  [
    'a price difference',
    (cache) => cache.setQueryData(ruleDescriptionsKey, [lineOf('PriceDiff')]),
    undefined,
  ],
  [
    'a range check beside one',
    (cache) => cache.setQueryData(ruleDescriptionsKey, [lineOf('PriceDiff'), lineOf('RangeCheck')]),
    RULE,
  ],
  ['a pair rule', (cache) => cache.setQueryData(pairRulesKey, { data: [{} as PairRule] }), undefined],
  ['a churning rule', (cache) => cache.setQueryData(churningRulesKey, [{} as ChurningRule]), RULE],
  [
    'a limit on the ATM straddle beside one',
    (cache) => {
      cache.setQueryData(churningRulesKey, [{} as ChurningRule]);
      cache.setQueryData(atmSlTargetKey('SL'), { value: '150' });
    },
    LIMIT,
  ],
  [
    'a limit without a level',
    (cache) => cache.setQueryData(atmSlTargetKey('Target'), { value: '' }),
    undefined,
  ],
  ['a timed entry that has been made', (cache) => timeEntries(cache, true), undefined],
  ['one that is still to be made', (cache) => timeEntries(cache, true, false), RULE],
])('looks whether %s holds the selection back', (_, arm, reason) => {
  const cache = new QueryClient();
  arm(cache);
  expect(reasonToStay(cache)).toBe(reason);
});

const contract = (expiry: string, LotSize: number) => ({ expiry, LotSize, FreezeQty: 1801 });
const contracts = {
  NIFTY: [contract('2035-08-21T14:30:00', 65), contract('2035-08-14T14:30:00', 65)],
  SENSEX: [contract('2035-08-16T00:00:00', 20)],
  BANKNIFTY: [contract('2035-08-28T14:30:00', 30)],
  HAL: [],
};

it.each([
  ['NIFTY', {}, ['2035-08-14T14:30:00', 65, 250]],
  ['NIFTY', { nifty_default_qty: 130, lot_multiplier: 3 }, ['2035-08-14T14:30:00', 130, 250]],
  ['SENSEX', { sensex_default_qty: '45' }, ['2035-08-16T00:00:00', 40, 500]],
  ['SENSEX', { sensex_default_qty: '45', quantity_mode: 1 }, ['2035-08-16T00:00:00', 60, 500]],
  [
    'BANKNIFTY',
    { lot_multiplier: '2', hedge_interval: 3, sensex_default_qty: 9 },
    ['2035-08-28T14:30:00', 60, 300],
  ],
  ['HAL', {}, ['', 0, 250]],
])('%s with %j begins with %j', (underlying, settings, [expiry, quantity, hedgeDistance]) => {
  const cache = new QueryClient();
  cache.setQueryData(userSettingsKey, settings);
  expect(defaultsFor(cache, underlying, contracts)).toEqual({ expiry, quantity, hedgeDistance });
});
