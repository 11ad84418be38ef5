// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, renderHook } from '@testing-library/react';
import { enqueueSnackbar } from 'notistack';
import type { ReactNode } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type BrokerAccount, type PositionsStoryRow, positionsStoryKey, primaryBrokerKey } from '../model';
import { applyDeploymentSettings, type DeploymentSettings } from '../model/deployment';
import {
  clearAllLocalStorageData,
  getStoredValue,
  getUserData,
  setLocalStorageData,
} from '../model/storage/storage';
import { storedAccessToken } from '../model/storedKeys';
import { userSettingsKey } from '../model/user/keys';
import { slTargetKey, storedSlTarget, storedSpotWiseSlTarget } from '../orderupdates';
import { moveStopLoss, writeSlTarget } from '../orderupdates/page';
import {
  isResetRulesKey,
  mtmSlTargetKey,
  storedChurningRules,
  storedMtmSlTarget,
  storedRollingRules,
  storedTimeBasedEntryRules,
  timeBasedEntryRulesKey,
} from '../rules';
import { writeAutoDeltaRule } from './engines/autoDelta/deltaRule';
import { nameHedges, waitsFor } from './engines/heldBackBy';
import {
  clearPrimaryAccountRules,
  endLevelsOfClosedBook,
  endRulesBesideExit,
  handleResetActiveRules,
} from './resetRules';
import { useTimeRule } from './ruleEntries';
import { storedAutoDeltaRule } from './storedKeys';

vi.mock('notistack', async (original) => ({ ...(await original<object>()), enqueueSnackbar: vi.fn() }));

const rule = { id: '1' } as never;
const slRecord = { data: { value: '150.00', isManual: true } };
let cache: QueryClient;

beforeEach(() => {
  vi.useFakeTimers();
  applyDeploymentSettings({ model: { storeHashKey: '0123456789ABCDEF0123' } } as DeploymentSettings);
  cache = new QueryClient();
  setLocalStorageData(storedAccessToken, 'app-token');
  setLocalStorageData(storedTimeBasedEntryRules, [rule]);
  setLocalStorageData(storedChurningRules, [rule]);
  setLocalStorageData(storedRollingRules(26000), [rule]);
  setLocalStorageData(storedSlTarget('sl', 42), slRecord);
  setLocalStorageData(storedSpotWiseSlTarget, { data: [rule] });
  cache.setQueryData(slTargetKey('sl', 42), slRecord);
});
afterEach(() => {
  vi.useRealTimers();
  clearAllLocalStorageData();
});

it('ends all rules but keeps the stop losses of the positions', async () => {
  await handleResetActiveRules(cache, true, vi.fn(), false);
  expect(cache.getQueryData(isResetRulesKey)).toBe(true);
  vi.advanceTimersByTime(100);
  expect(cache.getQueryData(isResetRulesKey)).toBe(false);

  expect(getStoredValue(storedTimeBasedEntryRules)).toBeNull();
  expect(getStoredValue(storedChurningRules)).toBeNull();
  expect(getStoredValue(storedRollingRules(26000))).toBeNull();
  expect(getStoredValue(storedSlTarget('sl', 42))).toEqual(slRecord);
  expect(getStoredValue(storedSpotWiseSlTarget)).toEqual({ data: [rule] });
  expect(cache.getQueryData(slTargetKey('sl', 42))).toEqual(slRecord);
  expect(getUserData().access_token).toBe('app-token');
});

it('clears the stop losses, too, after a full exit', async () => {
  const key = mtmSlTargetKey('SL');
  cache.setQueryData(key, { value: '-5000', qty: '1 E' as never, trailing: true, slAnchorMtm: 10 });
  await handleResetActiveRules(cache, true, vi.fn(), true);
  expect(getStoredValue(storedSlTarget('sl', 42))).toBeNull();
  expect(cache.getQueryData(slTargetKey('sl', 42))?.data.value).toBeNull();
  expect(cache.getQueryData(key)).toMatchObject({
    value: null,
    qty: '1 E',
    trailing: false,
    slAnchorMtm: null,
  });
  expect(JSON.parse(getStoredValue(storedMtmSlTarget('SL')) ?? '')).toEqual(cache.getQueryData(key));
});

it.each([
  { primary: 'trades, the MTM limits watch what it has opened since', disable_primary: 0, left: '8000' },
  { primary: 'takes no orders and keeps its positions, they end', disable_primary: 1, left: null },
] as const)('after an exit of everything, where the primary $primary', async ({ disable_primary, left }) => {
  cache.setQueryData(userSettingsKey, { disable_primary });
  cache.setQueryData(primaryBrokerKey, { id: 1 } as BrokerAccount);
  cache.setQueryData(positionsStoryKey(1), { data: [{ netQuantity: -65 } as PositionsStoryRow] });
  cache.setQueryData(mtmSlTargetKey('Target'), { value: '8000' });
  await endLevelsOfClosedBook(cache, { isPending: true, mutateAsync: vi.fn() });
  expect(cache.getQueryData(mtmSlTargetKey('Target'))?.value).toBe(left);
});

it('lets spot levels open nothing beside an exit of everything', () => {
  const levels = ['away_1', '1/2', '1 A'].map((qty) => ({ qty }) as never);
  setLocalStorageData(storedSpotWiseSlTarget, { data: levels });
  endRulesBesideExit(cache);
  expect(getStoredValue(storedSpotWiseSlTarget)).toEqual({ data: [{ qty: '1' }, { qty: '1/2' }] });
});

it('leaves no rule waiting for a hedge to go', () => {
  const page = { cache, primary: { id: 1 } as BrokerAccount };
  nameHedges(page, 'Price action', [{ tradingSymbol: 'NIFTY 11AUG2026 CE 24550' } as PositionsStoryRow]);
  expect(waitsFor(cache, 'Price action', 'a hedge')).toBe(true);
  endRulesBesideExit(cache);
  expect(waitsFor(cache, 'Price action', 'a hedge')).toBe(false);
});

it('tells the screens that show a rule', async () => {
  const wrapper = ({ children }: { children: ReactNode }) => (
    <QueryClientProvider client={cache}>{children}</QueryClientProvider>
  );
  const { result } = renderHook(useTimeRule, { wrapper });
  expect(result.current.data).toEqual([rule]);
  await act(async () => {
    await handleResetActiveRules(cache, true, vi.fn(), false);
    vi.advanceTimersByTime(1);
  });
  expect(result.current.data).toEqual([]);
  act(() => {
    cache.setQueryData(timeBasedEntryRulesKey, [rule, rule]);
    vi.advanceTimersByTime(1);
  });
  expect(result.current.data).toHaveLength(2);
});

it('takes the MTM limits back at the account service, unless the caller is saving settings itself', async () => {
  cache.setQueryData(userSettingsKey, { predefined_mtm_sl: '-5000', predefined_mtm_target: 0 });
  const saved = { predefined_mtm_sl: null, predefined_mtm_target: null };
  const updateSettings = vi.fn().mockResolvedValue(saved);
  await handleResetActiveRules(cache, true, updateSettings, false);
  expect(updateSettings).not.toHaveBeenCalled();
  await handleResetActiveRules(cache, false, updateSettings, false);
  expect(updateSettings).toHaveBeenCalledWith(saved);
  expect(cache.getQueryData(userSettingsKey)).toEqual(saved);
  expect(enqueueSnackbar).toHaveBeenCalledWith(expect.stringContaining('SL -5000'), expect.anything());
  await handleResetActiveRules(cache, false, updateSettings, false);
  expect(updateSettings).toHaveBeenCalledTimes(1);
});

it('says on the console when it cannot finish', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  cache.setQueryData(userSettingsKey, { predefined_mtm_sl: 1 });
  const failure = new Error('offline');
  await handleResetActiveRules(cache, false, vi.fn().mockRejectedValue(failure), false);
  expect(log).toHaveBeenCalledWith('Error resetting active rules:', failure);
});

it('leaves the next primary account nothing of what trails or acts while the page goes', () => {
  moveStopLoss(cache, 42, { value: '140.00', trailing: true });
  clearPrimaryAccountRules(cache);
  moveStopLoss(cache, 42, { value: '130.00', trailing: true });
  writeSlTarget(cache, 'sl', 43, slRecord.data);
  setLocalStorageData(storedRollingRules(26000), [rule]);
  writeAutoDeltaRule(cache, rule);
  dispatchEvent(new Event('pagehide'));

  for (const id of [42, 43]) expect(getStoredValue(storedSlTarget('sl', id))).toBeNull();
  expect(getStoredValue(storedSpotWiseSlTarget)).toBeNull();
  expect(getStoredValue(storedRollingRules(26000))).toBeNull();
  expect(getStoredValue(storedAutoDeltaRule)).toBeNull();
});
