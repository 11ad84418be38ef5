import { QueryClient } from '@tanstack/react-query';
import { expect, it } from 'vitest';
import { userSettingsKey } from '../../model';
import type { RuleDescription } from '../../rules';
import { defaultsFor, reasonToStay, type SelectionRules } from './changeInstrument';

const noRules: SelectionRules = {
  atmLimits: [null, undefined],
  descriptions: [],
  atmEntries: [],
  multilegs: { data: [] },
  churnings: undefined,
  timeBasedEntries: [],
  autoDelta: null,
};
const described = (...queryKey: unknown[]): RuleDescription => ({ queryKey, desc: '', strike: '' });

const LIMIT = "You're not able to change instruments while Atm SL/Target is active";
const RULE = "You're not able to change instruments while rule is active";

it.each([
  [{}, undefined],
  [{ descriptions: [described('Rules', 'PriceDiff')] }, undefined],
  [{ descriptions: [described('Rules', 'PriceDiff'), described('Rules', 'RangeCheck')] }, RULE],
  [{ atmEntries: { data: [{}] } }, RULE],
  [{ multilegs: { data: [{}] } }, RULE],
  [{ churnings: [{}] }, RULE],
  [{ churnings: [{}], atmLimits: [{ value: '150' }, null] }, LIMIT],
  [{ atmLimits: [null, { value: '' }] }, undefined],
  [{ timeBasedEntries: [{ isApplied: true }] }, undefined],
  [{ timeBasedEntries: [{ isApplied: true }, {}] }, RULE],
  [{ autoDelta: {} }, undefined],
  [{ autoDelta: { upperBound: 5 } }, RULE],
])('with %j the selection is held back by %s', (rules, reason) => {
  expect(reasonToStay({ ...noRules, ...rules } as SelectionRules)).toBe(reason);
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
