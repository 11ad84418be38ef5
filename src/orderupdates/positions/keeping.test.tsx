// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Sandbox, startSandbox } from '../../../sandbox';
import { orderBookKey } from '../../execution';
import { createOrderPromises, verifyOrder } from '../../execution/page';
import { quoteKey } from '../../marketdata';
import { applyDeploymentSettings, BrokersAlias, positionsStoryKey, storedAccessToken } from '../../model';
import { appendListEntry, getStoredValue, setLocalStorageData } from '../../model/page';
import { memoryOf } from '../duties/memory';
import { positionsKey, slTargetKey, spotWiseSlTargetKey } from '../keys';
import { storedSlTarget, storedSpotWiseSlTarget } from '../storedKeys';
import { accountsOf } from '../testing/liveAccounts';
import { openStreamPage } from '../testing/streamPage';
import { readSlTarget, writeSlTarget } from './slTargetRecords';

await vi.hoisted(() => import('../../marketdata/testing/nodeSockets'));

let sandbox: Sandbox;
let page: ReturnType<typeof openStreamPage>;

beforeEach(async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
  sandbox = await startSandbox();
  applyDeploymentSettings(sandbox.settings);
});
afterEach(async () => {
  page.close();
  localStorage.clear();
  await sandbox.stop();
});

const OPTION = 'NIFTY 18AUG2026 CE 24500';

test('a closed position of the primary leaves no stop loss behind, one of another account changes nothing', async () => {
  const contract = sandbox.market.contract(OPTION)!;
  const id = Number(contract.ids.xts);
  const record = { data: { value: '45' } };
  const accounts = ['primary', 'family'].map((role, place) => {
    const client = sandbox.exchange.open('xts');
    for (const side of place ? (['BUY', 'SELL'] as const) : (['BUY'] as const)) {
      client.place({ contract, side, quantity: 65, limitPrice: 0, triggerPrice: 0, tag: 'PV' });
    }
    return { client, account: { ...sandbox.brokerAccount(client, place + 1), role } };
  });
  page = openStreamPage(sandbox, { accounts: accounts.map(({ account }) => account) });
  const { cache } = page;
  for (const kind of ['sl', 'target'] as const) {
    cache.setQueryData(slTargetKey(kind, id), record as never);
    setLocalStorageData(storedSlTarget(kind, id), record as never);
  }
  cache.setQueryData(spotWiseSlTargetKey, { data: [{ instrumentId: id }, { instrumentId: 5 }] as never });

  await vi.waitFor(() => expect(page.holdings(1)).toEqual({ [OPTION]: 65 }));
  await vi.waitFor(() => expect(page.store().customStrikePriceMapper.get(OPTION)).toBe(id));
  expect(cache.getQueryData(slTargetKey('sl', id))).toEqual(record);

  await vi.waitFor(() => expect(sandbox.orderStreams.xts.isHeard(accounts[0]!.client)).toBe(true));
  accounts[0]!.client.place({
    contract,
    side: 'SELL',
    quantity: 65,
    limitPrice: 0,
    triggerPrice: 0,
    tag: 'PV',
  });
  await vi.waitFor(() => expect(page.holdings(1)).toEqual({}));
  for (const kind of ['sl', 'target'] as const) {
    expect(cache.getQueryData(slTargetKey(kind, id))).toBeUndefined();
    expect(getStoredValue(storedSlTarget(kind, id))).toBeNull();
  }
  expect(cache.getQueryData(spotWiseSlTargetKey)).toEqual({ data: [{ instrumentId: 5 }] });
});

test.each(Object.values(BrokersAlias).filter((broker) => broker !== 'PaperTrade'))(
  'what %s has listed of the day before goes with the first answer of the day, also where the page has only begun',
  async (broker) => {
    const client = sandbox.exchange.open(broker);
    const contract = sandbox.market.contract(OPTION)!;
    for (const side of ['SELL', 'BUY'] as const)
      client.place({ contract, side, quantity: 65, limitPrice: 0, triggerPrice: 0, tag: 'PV' });
    const startDay = vi.spyOn(client, 'startDay').mockReturnValue();
    sandbox.clock.jump('2026-08-11T09:14:50');
    page = openStreamPage(sandbox, { accounts: accountsOf(sandbox, [client]) });
    const rows = () => page.cache.getQueryData(positionsStoryKey(1))?.data.length;
    await vi.waitFor(() => expect(rows()).toBe(1));
    // A line that joins only after the opening may have missed a trade of today.
    const tradedAt = performance.now() - 1000;
    Object.defineProperty(memoryOf(page.cache, 1), 'tradedAt', { get: () => tradedAt, set: () => {} });

    startDay.mockRestore();
    client.startDay();
    sandbox.clock.jump('2026-08-11T09:15:00');
    await page.cache.refetchQueries({ queryKey: positionsKey(1) });
    await vi.waitFor(() => expect(rows()).toBe(0));
  },
);

test("the strikes beside what another broker's account holds have the ids of the primary's prices", async () => {
  const clients = [sandbox.exchange.open('xts'), sandbox.exchange.open('Zerodha')];
  clients[1]!.carry(sandbox.market.contract(OPTION)!, -65, 100);
  page = openStreamPage(sandbox, { accounts: accountsOf(sandbox, clients) });
  const next = Number(sandbox.market.contract('NIFTY 18AUG2026 CE 24550')!.ids.xts);
  const row = () => page.cache.getQueryData(positionsStoryKey(2))?.data[0];
  await vi.waitFor(() => expect(row()?.moveAwayInstrumentId).toBe(next));
});

test('paper positions and their levels outlive the page, and the first account of the trader', async () => {
  const reply = await fetch(`${sandbox.url}/pavona/auth/login`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ email: 'paper@pavona.test', password: 'Paper@123' }),
  });
  const { access_token, setting } = await reply.json();
  setLocalStorageData(storedAccessToken, access_token);
  // An old order book, which lacks the orders, arrives after them.
  sandbox.faults.set('pavona', { kind: 'late', on: '/orders/get', delay: 700, times: 1 });
  page = openStreamPage(sandbox, { settings: setting });
  await vi.waitFor(() => expect(page.store().indexContractExpirations.NIFTY).toBeDefined());
  const { ids } = sandbox.market.contract(OPTION)!;
  page.cache.setQueryData(quoteKey(ids.PaperTrade), 120);
  const order = (orderSide: 'BUY' | 'SELL', orderQuantity: number) =>
    createOrderPromises({
      queryClient: page.cache,
      instrumentID: ids.PaperTrade,
      instrumentBroker: 'PaperTrade',
      orderQuantity,
      orderSide,
      tradingSymbol: OPTION,
    });
  await Promise.all([...order('SELL', 130), ...order('BUY', 65)]);
  await verifyOrder(page.cache);
  await vi.waitFor(() => expect(page.cache.isFetching({ queryKey: orderBookKey(-1) })).toBe(0));
  const isHeld = () => vi.waitFor(() => expect(page.holdings(-1)).toEqual({ [OPTION]: -65 }));
  await isHeld();
  writeSlTarget(page.cache, 'sl', ids.PaperTrade, { value: '150' });
  appendListEntry(page.cache, spotWiseSlTargetKey, storedSpotWiseSlTarget, {
    ...{ instrumentId: ids.PaperTrade, value: '24700', qty: 'E 1', type: 'SL', instrument: 'NIFTY' },
  });

  page.close();
  // His first account brings other prices, and other ids of the options.
  const accounts = accountsOf(sandbox, [sandbox.exchange.open('Zerodha')]);
  page = openStreamPage(sandbox, { settings: setting, accounts });
  await isHeld();
  expect(readSlTarget(page.cache, 'sl', ids.Zerodha)?.value).toBe('150');
  expect(getStoredValue(storedSpotWiseSlTarget)?.data.at(-1)?.instrumentId).toBe(ids.Zerodha);
});
