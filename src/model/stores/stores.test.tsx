// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, renderHook, waitFor } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { followClock } from '../clock';
import { applyDeploymentSettings, type DeploymentSettings } from '../deployment';
import { getInstrumentData } from '../instruments/instrumentFiles';
import { InstrumentIntervals } from '../instruments/underlyings';
import { brokerAccountsKey, indexContractExpirationsKey, navInsDataKey, primaryBrokerKey } from '../keys';
import type { BrokerAccount } from '../records';
import { clearAllLocalStorageData, setLocalStorageData } from '../storage/storage';
import {
  storedAccessToken,
  storedHedgeFlag,
  storedInstrumentExpiry,
  storedInstrumentName,
  storedOrderQuantity,
} from '../storedKeys';
import { userSettingsKey } from '../user/keys';
import { choosePrimaryBroker } from './instrumentSelection';
import { InstrumentStoreProvider, useInstrumentStoreContext } from './instrumentStore';
import { OrderStoreProvider, useOrderStoreContext } from './orderStore';
import { TimeStoreProvider, useTimeStoreContext } from './timeStore';

vi.mock('../instruments/instrumentFiles');

const contract = (day: string) => ({ expiry: `${day}T14:30:00`, LotSize: 65, FreezeQty: 1801 });
const contracts = {
  NIFTY: [contract('2035-08-21'), contract('2035-08-14')],
  SENSEX: [contract('2035-08-16')],
};
const account = (id: number, role?: string): BrokerAccount =>
  ({ id, role, brokerName: 'xts', token: { interactive_token: 'it' } }) as BrokerAccount;

let cache: QueryClient;

beforeEach(() => {
  applyDeploymentSettings({ model: { storeHashKey: '0123456789ABCDEF0123' } } as DeploymentSettings);
  vi.mocked(getInstrumentData).mockResolvedValue({ indexContractExpirations: contracts } as never);
  cache = new QueryClient();
  setLocalStorageData(storedAccessToken, 'app-token');
});
afterEach(() => {
  vi.useRealTimers();
  followClock();
  clearAllLocalStorageData();
});

const wrapper = ({ children }: { children: ReactNode }) => (
  <QueryClientProvider client={cache}>
    <InstrumentStoreProvider>
      <OrderStoreProvider>
        <TimeStoreProvider>{children}</TimeStoreProvider>
      </OrderStoreProvider>
    </InstrumentStoreProvider>
  </QueryClientProvider>
);

describe('the instrument store', () => {
  const open = async () => {
    const { result } = renderHook(useInstrumentStoreContext, { wrapper });
    await waitFor(() => expect(result.current.instrumentExpiry).not.toBe(''));
    return result;
  };

  it('trades on paper without an account', async () => {
    const store = await open();
    expect(store.current.primaryBroker).toMatchObject({
      id: -1,
      brokerName: 'PaperTrade',
      isPaperTrade: true,
    });
    expect(store.current.primaryBroker.token?.access_token).toBe('app-token');
    expect(store.current.thirdPartyBroker).toBe('PaperTrade');
  });

  it('takes the account marked primary and shows its positions', async () => {
    cache.setQueryData(brokerAccountsKey, { data: [account(1), account(2, 'primary')] });
    const store = await open();
    expect(store.current.primaryBroker).toMatchObject({ id: 2, masterId: 2 });
    expect(store.current.positionBroker).toEqual(store.current.primaryBroker);
    expect(cache.getQueryData(primaryBrokerKey)).toEqual(store.current.primaryBroker);
  });

  it('keeps the feed of the real account in paper mode', async () => {
    cache.setQueryData(userSettingsKey, { isPaperMode: '1' });
    cache.setQueryData(brokerAccountsKey, { data: [account(2, 'primary')] });
    const { current } = await open();
    expect(current.primaryBroker).toMatchObject({
      id: -1,
      masterId: 2,
      brokerName: 'xts',
      tempName: 'PaperTrade',
      token: { interactive_token: 'it', access_token: 'app-token' },
    });
    expect(current.thirdPartyBroker).toBe('xts');
    expect(current.positionBroker).toMatchObject({ id: -1, brokerName: 'PaperTrade' });
    expect(cache.getQueryData(brokerAccountsKey)?.data[0]?.id).toBe(2);
    expect(choosePrimaryBroker([current.primaryBroker], true, 'app-token')).toEqual(current.primaryBroker);
  });

  it('lets the shown account follow a new primary, unless that is on paper', async () => {
    cache.setQueryData(brokerAccountsKey, { data: [account(1, 'primary'), account(2)] });
    const store = await open();
    act(() => store.current.setPositionBroker(account(2)));
    act(() => store.current.setPrimaryBroker({ ...account(-1), isPaperTrade: true }));
    expect(store.current.positionBroker.id).toBe(2);
    act(() => store.current.setPrimaryBroker(account(3)));
    expect(store.current.positionBroker.id).toBe(3);
    expect(cache.getQueryData(primaryBrokerKey)?.id).toBe(3);
  });

  it('goes on showing a family account when a change of an account brings the same primary anew', async () => {
    const takeOver = (...family: BrokerAccount[]) => {
      cache.setQueryData(brokerAccountsKey, { data: [account(1, 'primary'), ...family] });
      act(() => store.current.setPrimaryBroker(account(1, 'primary')));
    };
    cache.setQueryData(brokerAccountsKey, { data: [account(1, 'primary'), account(2)] });
    const store = await open();
    act(() => store.current.setPositionBroker(account(2)));
    takeOver({ ...account(2), multiplier: 3 });
    expect(store.current.positionBroker).toMatchObject({ id: 2, multiplier: 3 });
    takeOver();
    expect(store.current.positionBroker.id).toBe(1);
  });

  it('selects the stored contract while it is listed, else the first to expire', async () => {
    setLocalStorageData(storedInstrumentExpiry, contracts.NIFTY[0]?.expiry);
    const store = await open();
    expect(store.current.instrumentExpiry).toBe('2035-08-21T14:30:00');
    expect(cache.getQueryData(indexContractExpirationsKey)).toEqual(contracts);
    act(() => store.current.setInstrumentName('SENSEX'));
    expect(store.current.instrumentExpiry).toBe('2035-08-16T14:30:00');
    setLocalStorageData(storedInstrumentExpiry, null);
    act(() => store.current.setInstrumentName('NIFTY'));
    expect(store.current.instrumentExpiry).toBe('2035-08-14T14:30:00');
  });

  it('selects the next contract where the page stays open over an expiry', async () => {
    vi.useFakeTimers({ shouldAdvanceTime: true });
    const store = await open();
    followClock({ time: new Date('2035-08-15T00:00:00').getTime(), at: 0, rate: 0 });
    act(() => void vi.advanceTimersByTime(5000));
    expect(store.current.instrumentExpiry).toBe('2035-08-21T14:30:00');
  });

  it('forgets the strikes of a contract as soon as another is selected', async () => {
    const store = await open();
    act(() => {
      store.current.setAtmPrice(24500);
      store.current.setStrikePriceMapper(new Map([['24500CE', 46521]]));
    });
    expect(cache.getQueryData(navInsDataKey)).toEqual({
      atmPrice: 24500,
      instrumentExpiry: '2035-08-14T14:30:00',
      instrumentName: 'NIFTY',
    });
    act(() => store.current.setInstrumentName('SENSEX'));
    expect(store.current.atmPrice).toBe(0);
    expect(store.current.strikePriceMapper.size).toBe(0);
    expect(cache.getQueryData(navInsDataKey)?.atmPrice).toBeNull();
  });
});

describe('the order store', () => {
  const open = () => renderHook(useOrderStoreContext, { wrapper }).result.current;

  it('starts from the settings', () => {
    cache.setQueryData(userSettingsKey, {
      lot_multiplier: 2,
      hedge_interval: '4',
      is_hedge: 1,
      instrumentFilter: '{"NIFTY":false}',
    });
    expect(open()).toMatchObject({
      orderQuantity: 130,
      hedgeDistance: 4 * (InstrumentIntervals.NIFTY ?? 0),
      hedgeFlag: true,
      oiFlag: false,
      instrumentFilters: { NIFTY: false },
      expiryFilters: {},
    });
  });

  it('prefers what was chosen before', () => {
    cache.setQueryData(userSettingsKey, { lot_multiplier: 2, instrumentFilter: '{broken' });
    setLocalStorageData(storedInstrumentName, 'SENSEX');
    setLocalStorageData(storedOrderQuantity, 260);
    setLocalStorageData(storedHedgeFlag, true);
    localStorage.setItem('position_expiry_filters', '{"NIFTY":true,"NIFTY::2026-08-11T14:30:00":false}');
    expect(open()).toMatchObject({
      orderQuantity: 260,
      hedgeDistance: 500,
      hedgeFlag: true,
      instrumentFilters: { NIFTY: true, HAL: true },
      expiryFilters: { 'NIFTY::2026-08-11T14:30:00': false },
    });
  });
});

it('redraws for the values of the time store, not for its cells', () => {
  let renderings = 0;
  const { result } = renderHook(
    () => {
      renderings++;
      return useTimeStoreContext();
    },
    { wrapper },
  );
  const before = renderings;
  act(() => {
    result.current.isExecutingSlRef.current = true;
  });
  expect(renderings).toBe(before);
  act(() => result.current.setReconcileTimer((seconds) => seconds + 5));
  expect(result.current.reconcileTimer).toBe(5);
  expect(result.current.isExecutingSlRef.current).toBe(true);
});
