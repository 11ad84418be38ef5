// @vitest-environment jsdom
import { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { slTargetKey, spotWiseSlTargetKey, storedSlTarget, storedSpotWiseSlTarget } from '../../orderupdates';
import { atmEntryRulesKey, storedTimeBasedEntryRules, timeBasedEntryRulesKey } from '../../rules';
import { applyDeploymentSettings, type DeploymentSettings } from '../deployment';
import { storedBrokerColumns, storedHedgeFlag, storedOrderQuantity } from '../storedKeys';
import { SecureStorage } from './secureStorage';
import {
  clearAllLocalStorageData,
  getLocalStorageData,
  getQueryLocalStorageData,
  getStoredValue,
  removeLocalStorageKeysContaining,
  setLocalStorageData,
  setQueryLocalStorageData,
} from './storage';
import { encipheredEntry, plainEntry } from './storedKey';
import { changeListEntry } from './storedLists';

beforeEach(() => {
  applyDeploymentSettings({ model: { storeHashKey: '0123456789ABCDEF0123' } } as DeploymentSettings);
});
afterEach(clearAllLocalStorageData);

describe('the enciphered store', () => {
  const open = (passphrase = 'secret') => new SecureStorage(localStorage, passphrase);

  it.each(['text', '12', 12, 0, false, { a: [1] }])('keeps the kind of %j over a new start', (value) => {
    open().setItem('key', value);
    expect(open().getItem('key')).toStrictEqual(value);
    expect(JSON.stringify(localStorage)).not.toContain('text');
  });

  it('keeps one entry for a key whose value changes its kind', () => {
    const store = open();
    store.setItem('exitPercentage', 50);
    store.setItem('exitPercentage', 'custom');
    expect(Object.keys(localStorage)).toEqual(['@secure.s.exitPercentage']);
    expect(open().getItem('exitPercentage')).toBe('custom');
  });

  it('holds nothing readable under another passphrase', () => {
    open().setItem('email', 'someone@example.com');
    expect(open('other').getItem('email')).toBeNull();
  });

  it('hands out values that nobody else changes', () => {
    const store = open();
    const record = { value: 1 };
    store.setItem('record', record);
    record.value = 2;
    expect(store.getItem('record')).toEqual({ value: 1 });
  });
});

it('reads an unset choice and false alike, but tells them apart where asked to', () => {
  setLocalStorageData(storedOrderQuantity, 130);
  setLocalStorageData(storedHedgeFlag, false);
  expect(getLocalStorageData(storedOrderQuantity)).toBe(130);
  expect(getLocalStorageData(storedHedgeFlag)).toBeNull();
  expect(getStoredValue(storedHedgeFlag)).toBe(false);
  setLocalStorageData(storedOrderQuantity, null);
  expect(getLocalStorageData(storedOrderQuantity)).toBeNull();
});

it('mirrors a cache entry under the words of its key', () => {
  const record = { data: { value: '150.00', trailing: null, isManual: true, qty: '1 E' } };
  setQueryLocalStorageData(slTargetKey('sl', 42), record as never);
  expect(getLocalStorageData(storedSlTarget('sl', 42))).toEqual(record);
  expect(getQueryLocalStorageData(slTargetKey('sl', 42))).toEqual(record);
});

it('reads plain entries that are no JSON as absent', () => {
  localStorage.setItem('pairRules', '{"data": [');
  expect(getStoredValue(plainEntry('pairRules'))).toBeNull();
});

it('deletes entries of both stores by a part of their name, for good', () => {
  const stopLoss = encipheredEntry<string>('sl_42');
  setLocalStorageData(stopLoss, 'x');
  setLocalStorageData(plainEntry<string>('sl_window'), 'x');
  setLocalStorageData(storedOrderQuantity, 130);
  removeLocalStorageKeysContaining('sl_');
  expect(getStoredValue(stopLoss)).toBeNull();
  expect(Object.keys(localStorage)).toEqual(['@secure.n.orderQuantity']);
});

it('clears all but the layout of the positions window', () => {
  const layout = '[ {"field":"mtm"} ]';
  localStorage.setItem(storedBrokerColumns.name, layout);
  localStorage.setItem('pavona_ref', '"friend"');
  setLocalStorageData(storedOrderQuantity, 130);
  clearAllLocalStorageData();
  expect({ ...localStorage }).toEqual({ [storedBrokerColumns.name]: layout });
  expect(getLocalStorageData(storedOrderQuantity)).toBeNull();
  localStorage.clear();
});

describe('changing one entry of a mirrored list', () => {
  it('writes the list as it is now, to the cache and to storage', () => {
    const cache = new QueryClient();
    const entry = (instrumentId: number, value: string) => ({ instrumentId, value }) as never;
    cache.setQueryData(spotWiseSlTargetKey, { data: [entry(1, 'a'), entry(2, 'b')] });
    const change = (id: number, value: string | null) =>
      changeListEntry(
        cache,
        spotWiseSlTargetKey,
        storedSpotWiseSlTarget,
        (each) => each.instrumentId === id,
        (each) => (value ? { ...each, value } : null),
      );

    change(1, 'c');
    change(2, null);
    change(3, 'd');
    const expected = { data: [entry(1, 'c')] };
    expect(cache.getQueryData(spotWiseSlTargetKey)).toEqual(expected);
    expect(getStoredValue(storedSpotWiseSlTarget)).toEqual(expected);
  });

  it('leaves a list alone that holds no such entry', () => {
    const cache = new QueryClient();
    cache.setQueryData(atmEntryRulesKey, []);
    changeListEntry(
      cache,
      timeBasedEntryRulesKey,
      storedTimeBasedEntryRules,
      () => true,
      () => null,
    );
    expect(getStoredValue(storedTimeBasedEntryRules)).toBeNull();
  });
});
