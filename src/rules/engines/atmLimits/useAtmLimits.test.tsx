// @vitest-environment jsdom
import { act } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Sandbox, startSandbox, type TradingAccount } from '../../../../sandbox';
import { pause } from '../../../model';
import { useInstrumentStoreContext } from '../../../model/page';
import { InteractiveTestWorker } from '../../../orderupdates/testing/port';
import { openRulesPage } from '../../testing/rulesPage';
import { changeAtmLevel, readAtmLevel } from './atmLevels';
import { useSettledAtmPremium } from './atmPremium';
import { useAtmLimits } from './useAtmLimits';

await vi.hoisted(() => import('../../../marketdata/testing/nodeSockets'));

let sandbox: Sandbox;
let client: TradingAccount;
let page: Awaited<ReturnType<typeof openRulesPage>>;
let store: ReturnType<typeof useInstrumentStoreContext>;
let premiumNow: () => number;

const AtmLimits = () => {
  store = useInstrumentStoreContext();
  premiumNow = useSettledAtmPremium();
  useAtmLimits();
  return null;
};

const contractOf = (option: string) => sandbox.market.contract(`NIFTY 18AUG2026 ${option}`)!;
const ordered = () => client.orders.map(({ side, quantity }) => `${side} ${quantity}`);

beforeEach(async () => {
  vi.stubGlobal('Worker', InteractiveTestWorker);
  vi.spyOn(console, 'log').mockReturnValue();
  sandbox = await startSandbox();
  client = sandbox.exchange.open('xts');
  client.carry(contractOf('CE 24500'), -130, 100);
  page = await openRulesPage(sandbox, client, { settings: { isNetWise: 1 }, children: <AtmLimits /> });
  await vi.waitUntil(() => store.instrumentExpiry);
  act(() => store.setInstrumentExpiry(store.indexContractExpirations.NIFTY![1]!.expiry));
  const strikes = page.contracts.map(
    ({ strike, type, ids }) => [`${strike}${type}`, Number(ids.xts)] as const,
  );
  act(() => store.setStrikePriceMapper(new Map(strikes)));
  jumpTo(24_500);
  act(() => store.setAtmPrice(24_500));
  await pause(300);
  const [call, put] = ['CE 24500', 'PE 24500'].map((option) => sandbox.market.price(contractOf(option)));
  act(() => changeAtmLevel(page.cache, 'SL', { value: String(call! + put! + 40), qty: 'E 0.5' }));
  act(() => changeAtmLevel(page.cache, 'Target', { value: '20' }));
});
afterEach(async () => {
  page.close();
  await sandbox.stop();
  vi.unstubAllGlobals();
});

/** The page hears the prices; its ATM strike follows them later. */
const jumpTo = (NIFTY: number) => {
  sandbox.market.step({ NIFTY });
  act(() => page.tick());
};

test('a jump passes no level by the strike of before', async () => {
  jumpTo(24_800);
  await pause(400);
  act(() => store.setAtmPrice(24_800));
  await pause(1200);
  expect(ordered()).toEqual([]);
});

test('a level waits for the ATM strike no longer than a second, and leaves the other one', async () => {
  jumpTo(24_800);
  await pause(500);
  expect(ordered()).toEqual([]);
  await vi.waitFor(() => expect(ordered()).toEqual(['BUY 65']), 1500);
  await vi.waitFor(() => expect(readAtmLevel(page.cache, 'SL')).toBeNull());
  expect(readAtmLevel(page.cache, 'Target')?.value).toBe('20');
});

test('the premium of the evening counts until the opening, but not after it', () => {
  const evening = premiumNow();
  expect(evening).toBeGreaterThan(0);
  const premiumAt = (time: string) => {
    sandbox.clock.jump(`2026-08-11T${time}`);
    return premiumNow();
  };
  expect(['09:10:00', '09:15:01'].map(premiumAt)).toEqual([evening, 0]);
});
