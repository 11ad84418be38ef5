// @vitest-environment jsdom
import { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { accountSlTargetKey, mtmKey } from '../../execution';
import {
  applyDeploymentSettings,
  type BrokerAccount,
  brokerAccountsKey,
  type DeploymentSettings,
  defaultContractExpirations,
  followClock,
  indexContractExpirationsKey,
  type PositionsStoryRow,
  positionsStoryKey,
  primaryBrokerKey,
  userSettingsKey,
} from '../../model';
import { clearAllLocalStorageData } from '../../model/page';
import { writeSlTarget } from '../../orderupdates/page';
import { changeAtmLevel } from '../engines/atmLimits/atmLevels';
import { writeSpotLevel } from '../engines/spotWise';
import { rollingRulesKey, ruleDescriptionsKey } from '../keys';
import { changeMtmRecord } from '../mtm/mtmRecords';
import { ROLLING_OPTIONS, type RollingRule, type TimeBasedEntryRule } from '../records';
import { calendarRules, churningRules, pairRules, ratioRules, timeBasedEntryRules } from '../ruleLists';
import { holdersAmong, isAnythingOpen, nameArmed, scheduledExits } from './countArmed';
import { endingText, shiftText } from './endingTexts';
import { newPrimaryText } from './newPrimary';
import { toPaperText } from './toPaper';

const HEAD = { id: 1, tag: 'Head', role: 'primary', copyTradeStatus: 1 } as unknown as BrokerAccount;
const COPY = { id: 2, copyTradeStatus: 1 } as unknown as BrokerAccount;
let cache: QueryClient;

const hold = (accountId: number, ...nets: number[]) =>
  cache.setQueryData(positionsStoryKey(accountId), {
    data: nets.map((netQuantity, place) => {
      const tradingSymbol = `NIFTY 11AUG2026 CE ${24_500 + 50 * place}`;
      return { netQuantity, instrumentId: 41 + place, tradingSymbol } as PositionsStoryRow;
    }),
  } as never);

beforeEach(() => {
  applyDeploymentSettings({ model: { storeHashKey: '0123456789ABCDEF0123' } } as DeploymentSettings);
  cache = new QueryClient();
  cache.setQueryData(primaryBrokerKey, HEAD);
  cache.setQueryData(brokerAccountsKey, { data: [HEAD, COPY] });
});
afterEach(() => {
  followClock();
  clearAllLocalStorageData();
});

it('names what watches the open positions, and every rule as the trader counts it', () => {
  expect(nameArmed(cache)).toBe('');
  hold(1, -65, -65, 0);
  const level = { value: '150.00', trailing: false, isManual: true, qty: null };
  // The last one belongs to a closed position.
  for (const id of [41, 42, 43]) writeSlTarget(cache, 'sl', id, level);
  writeSpotLevel(cache, 42, {
    value: '24600',
    qty: '1',
    instrumentId: 42,
    type: 'TARGET',
    instrument: 'NIFTY',
  });
  changeMtmRecord(cache, 'SL', { value: '0.00' });
  changeMtmRecord(cache, 'Target', { value: null });
  changeAtmLevel(cache, 'SL', { value: '180' });
  cache.setQueryData(accountSlTargetKey(2), { sl: -2000, target: 0 });
  const half = {
    selectedRollingOption: ROLLING_OPTIONS.HALF_INTERVAL,
    instrumentName: 'NIFTY',
  } as RollingRule;
  cache.setQueryData(rollingRulesKey(26000), [half, half]);
  cache.setQueryData(ruleDescriptionsKey, [{ desc: '', queryKey: ['Rules', 'Straddle'], strike: '' }]);
  timeBasedEntryRules.add(cache, { id: '1', isApplied: true } as TimeBasedEntryRule);
  for (const list of [pairRules, churningRules, calendarRules, ratioRules]) list.add(cache, {} as never);
  expect(nameArmed(cache)).toBe(
    '2 stop losses, 1 target, 1 MTM limit, 1 ATM limit, 1 limit of a family account and 6 rules',
  );
  expect(nameArmed(cache, ['stopLosses', 'rules'])).toBe('2 stop losses and 6 rules');
});

it('says before the switch to paper trading that the limits of the family wait, and do not end', () => {
  cache.setQueryData(accountSlTargetKey(2), { sl: -2000, target: 0 });
  expect(toPaperText(cache)).toBe('');
  hold(1, -65);
  const waits = "The family accounts' own limits do not act while you trade on paper.";
  expect(toPaperText(cache)).toBe(waits);
  changeMtmRecord(cache, 'SL', { value: '-5000' });
  expect(toPaperText(cache)).toBe(`Positions are open, and this ends 1 MTM limit. ${waits}`);
});

it('asks before a logout or the switch to paper trading ends a scheduled exit', () => {
  hold(1, -65);
  scheduledExits(cache).count = 1;
  for (const textOf of [toPaperText, endingText])
    expect(textOf(cache)).toBe('Positions are open, and this ends 1 scheduled exit.');
});

it('counts a position of the family as open', () => {
  hold(1, 0);
  expect(isAnythingOpen(cache)).toBe(false);
  hold(2, 65);
  expect(isAnythingOpen(cache)).toBe(true);
  expect(holdersAmong(cache, [HEAD, COPY])).toEqual([COPY]);
});

it('says before an account of the family leads, or copies at other strikes, what that does to its positions', () => {
  cache.setQueryData(userSettingsKey, { autoReconcile: 1 });
  cache.setQueryData(indexContractExpirationsKey, defaultContractExpirations);
  cache.setQueryData(brokerAccountsKey, { data: [{ ...HEAD, multiplier: 1 }, COPY] });
  expect([newPrimaryText, shiftText].map((textOf) => textOf(cache, COPY))).toEqual(['', '']);
  hold(1, -65);
  expect(newPrimaryText(cache, COPY)).toMatch(/^Positions are open at Head, and no stop loss/);
  // What the account has closed today counts for a reconcile.
  hold(2, 0);
  expect(newPrimaryText(cache, COPY)).toMatch(/^The automatic reconcile will trade Head/);
  hold(2, -130);
  expect(shiftText(cache, COPY)).toContain('no longer find them');
  cache.setQueryData(accountSlTargetKey(2), { sl: -2000, target: 0 });
  expect(newPrimaryText(cache, COPY)).toBe(
    'The automatic reconcile will trade Head to fit the positions of this one. Its own MTM stop loss and target do not act while it is the primary.',
  );
  cache.setQueryData(userSettingsKey, { autoReconcile: 1, disable_primary: 1 });
  const says = (text: RegExp) => expect(newPrimaryText(cache, COPY)).toMatch(text);
  says(/^"Disable Primary Broker Order" is on.* The automatic reconcile will trade Head [^.]*\.$/);
  changeMtmRecord(cache, 'SL', { value: '-5000' });
  cache.setQueryData(mtmKey(2), { data: -6000 });
  followClock({ time: new Date('2026-08-10T10:00:00').getTime(), at: 0, rate: 0 });
  says(/^Its MTM has passed the MTM limit of the primary, which then acts at once\. "Disable/);
  // The primary has a limit from its time in the family, which its menu does not show.
  cache.setQueryData(accountSlTargetKey(1), { sl: -1000, target: null });
  cache.setQueryData(mtmKey(1), { data: -1500 });
  says(
    /^Its MTM has passed.*at once\. Head has passed its own MTM stop loss, which then exits it at once\.$/,
  );
  cache.setQueryData(mtmKey(1), { data: -500 });
  // A limit that keeps a profit waits until this account has made as much.
  changeMtmRecord(cache, 'SL', { value: '5000' });
  says(/^"Disable/);
  cache.setQueryData(userSettingsKey, { autoReconcile: 1, isPaperMode: 1 });
  expect(newPrimaryText(cache, COPY)).toBe('');
});
