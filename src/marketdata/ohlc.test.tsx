// @vitest-environment jsdom
import { type QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Sandbox, startSandbox } from '../../sandbox';
import {
  applyDeploymentSettings,
  brokerAccountsKey,
  InstrumentIDs,
  VIXInstrumentIDs,
  ZerodhaInstrumentIDs,
} from '../model';
import { createQueryCache, InstrumentStoreProvider } from '../model/page';
import { connectPageGateway } from '../shell/gateway/page';
import { ohlcKey } from './keys';
import { useInstrumentOhlc, usePrefetchOhlc, useVixOhlc } from './ohlc';

let sandbox: Sandbox;
let cache: QueryClient;

beforeEach(async () => {
  sandbox = await startSandbox();
  applyDeploymentSettings(sandbox.settings);
  connectPageGateway();
  cache = createQueryCache();
  cache.setQueryData(brokerAccountsKey, { data: [sandbox.brokerAccount(sandbox.exchange.open('Zerodha'))] });
});
afterEach(async () => {
  cleanup();
  await sandbox.stop();
});

test('keeps the day of every underlying by the id of the feed in use', async () => {
  sandbox.market.step({ NIFTY: 24_650 });
  const fetched = vi.spyOn(globalThis, 'fetch');
  const { result } = renderHook(
    () => {
      usePrefetchOhlc();
      return { nifty: useInstrumentOhlc(), vix: useVixOhlc(), none: useInstrumentOhlc('INDIA VIX') };
    },
    {
      wrapper: ({ children }) => (
        <QueryClientProvider client={cache}>
          <InstrumentStoreProvider>{children}</InstrumentStoreProvider>
        </QueryClientProvider>
      ),
    },
  );
  await vi.waitFor(() => {
    expect(result.current.nifty.data?.data).toMatchObject({ HIGH: '24650.00', priceprevclose: '24500.00' });
    expect(result.current.vix.data?.data?.priceprevclose).toBe('12.50');
    for (const underlying of Object.keys(InstrumentIDs)) {
      expect(cache.getQueryData(ohlcKey(ZerodhaInstrumentIDs[underlying]!)), underlying).toBeDefined();
    }
  });
  expect(cache.getQueryData(ohlcKey(VIXInstrumentIDs.Zerodha))).toBe(result.current.vix.data);
  expect(result.current.none.fetchStatus).toBe('idle');
  const asked = fetched.mock.calls.filter(([address]) => String(address).includes('/pricefeed/'));
  expect(asked).toHaveLength(12);
});
