// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, renderHook } from '@testing-library/react';
import type { ReactNode } from 'react';
import { beforeEach, expect, test, vi } from 'vitest';
import { applyDeploymentSettings, type DeploymentSettings } from '../model';
import { clearAllLocalStorageData, setLocalStorageData } from '../model/page';
import { slTargetKey, storedSlTarget } from '../orderupdates';
import type { AtmEntryRule, RollingRule, StraddleRule } from './records';
import {
  useAllRollingRules,
  useAllStraddleRules,
  useAtmRules,
  useAutoDelta,
  useChurning,
  usePairRules,
  useRollingRule,
  useSLTargetMTMData,
  useSLTargetPositionData,
  useSpotSlTarget,
} from './ruleEntries';
import {
  storedAtmEntryRules,
  storedMtmSlTarget,
  storedRollingRules,
  storedStraddleRules,
} from './storedKeys';

let cache: QueryClient;
const wrapper = ({ children }: { children: ReactNode }) => (
  <QueryClientProvider client={cache}>{children}</QueryClientProvider>
);
const dataOf = (hook: () => { data: unknown }) => renderHook(hook, { wrapper }).result.current.data;

beforeEach(() => {
  applyDeploymentSettings({ model: { storeHashKey: 'test' } } as DeploymentSettings);
  clearAllLocalStorageData();
  cache = new QueryClient();
});

test('without anything stored each kind of rule begins empty in its own form', () => {
  const empty = [
    useAtmRules,
    usePairRules,
    useChurning,
    useAutoDelta,
    () => useRollingRule(1),
    useSpotSlTarget,
  ];
  expect(empty.map(dataOf)).toEqual([[], {}, [], null, null, undefined]);
  localStorage.setItem('churningRules', '{broken');
  localStorage.setItem('straddleRule-1', '[]');
  cache = new QueryClient();
  expect(dataOf(useChurning)).toEqual([]);
  expect(dataOf(() => useAllStraddleRules([1]))).toEqual([]);
  setLocalStorageData(storedMtmSlTarget('SL'), '{broken');
  expect(dataOf(() => useSLTargetMTMData('SL'))).toBeUndefined();
});

test('stored rules are there again, those of all underlyings in one list', () => {
  const straddle = (strike: string) => ({ strike }) as StraddleRule;
  setLocalStorageData(storedStraddleRules(1), [straddle('24000-NIFTY')]);
  setLocalStorageData(storedStraddleRules(2), [straddle('80000-SENSEX')]);
  setLocalStorageData(storedRollingRules(2), [{ instrumentName: 'SENSEX' } as RollingRule]);
  setLocalStorageData(storedAtmEntryRules, { data: [{ id: '1' } as AtmEntryRule] });
  setLocalStorageData(storedMtmSlTarget('Target'), '{"value":"5000","qty":"1"}');
  expect(dataOf(() => useAllStraddleRules([1, 2, '']))).toEqual([
    { strike: '24000-NIFTY' },
    { strike: '80000-SENSEX' },
  ]);
  expect(dataOf(() => useAllRollingRules([1, 2]))).toEqual([{ instrumentName: 'SENSEX' }]);
  expect(dataOf(useAtmRules)).toEqual({ data: [{ id: '1' }] });
  expect(dataOf(() => useSLTargetMTMData('Target'))).toEqual({ value: '5000', qty: '1' });
});

test("a position's stop loss follows its cache entry from the stored value on", async () => {
  setLocalStorageData(storedSlTarget('sl', 45), { data: { value: '120.00' } });
  const { result } = renderHook(() => useSLTargetPositionData('sl', 45), { wrapper });
  expect(result.current.data).toEqual({ data: { value: '120.00' } });
  act(() => void cache.setQueryData(slTargetKey('sl', 45), { data: { value: null } }));
  await vi.waitFor(() => expect(result.current.data).toEqual({ data: { value: null } }));
});
