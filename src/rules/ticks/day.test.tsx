// @vitest-environment jsdom

import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Contract, type Sandbox, startSandbox } from '../../../sandbox';
import { customOrderMutationKey } from '../../execution';
import { writeSlTarget } from '../../orderupdates/positions/slTargetRecords';
import { InteractiveTestWorker } from '../../orderupdates/testing/port';
import { openRulesPage } from '../testing/rulesPage';

await vi.hoisted(() => import('../../marketdata/testing/nodeSockets'));

let sandbox: Sandbox;
let page: Awaited<ReturnType<typeof openRulesPage>>;

beforeEach(async () => {
  vi.stubGlobal('Worker', InteractiveTestWorker);
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
  sandbox = await startSandbox();
});
afterEach(async () => {
  page.close();
  await sandbox.stop();
  vi.unstubAllGlobals();
});

const LOTS = 4;
const FRAMES = 600;

test('a day of ticks with slow and failing orders: one crossing, one action', async () => {
  const client = sandbox.exchange.open('xts');
  const held = sandbox.market.contracts.filter(
    ({ symbol, strike }) => symbol.startsWith('NIFTY 18AUG2026') && Math.abs(strike - 24_500) <= 500,
  );
  const sizes = new Map(held.map((contract, place) => [contract, place % 2 ? 65 * LOTS : -65 * LOTS]));
  for (const [contract, size] of sizes) client.carry(contract, size, 100);
  page = await openRulesPage(sandbox, client, { settings: { isNetWise: 1 } });

  const levels = held.map((contract, place) => {
    const price = sandbox.market.price(contract);
    const distance = 5 + 30 * (place % 8);
    const above = price + distance;
    const below = price - distance;
    const [sl, target] = sizes.get(contract)! < 0 ? [above, below] : [below, above];
    writeSlTarget(page.cache, 'sl', Number(contract.ids.xts), { value: sl, qty: '1 E' });
    writeSlTarget(page.cache, 'target', Number(contract.ids.xts), { value: target, qty: '1 E' });
    return { contract, above, below };
  });

  sandbox.faults.set('xts', { kind: 'refuse', on: 'POST /xts/interactive/orders', chance: 0.3 });
  sandbox.faults.set('xts', { kind: 'dropReply', on: 'POST /xts/interactive/orders', chance: 0.1 });
  sandbox.faults.set('xts', { kind: 'late', on: 'POST /xts/interactive/orders', delay: 150 });
  const crossed = new Set<Contract>();
  for (let frame = 0; frame < FRAMES; frame++) {
    const hour = (frame / FRAMES) * 6.25;
    sandbox.market.step({ NIFTY: 24_500 + 220 * Math.sin(hour) + 25 * Math.sin(hour * 40) });
    page.tick();
    for (const { contract, above, below } of levels) {
      const price = sandbox.market.price(contract);
      if (price >= above || price <= below) crossed.add(contract);
    }
    if (frame % 3 === 0) await new Promise((resolve) => setTimeout(resolve));
  }

  const orders = (['buy', 'sell'] as const).flatMap((side) =>
    page.cache.getMutationCache().findAll({ mutationKey: customOrderMutationKey(side, true) }),
  );
  expect(crossed.size).toBeGreaterThan(10);
  expect(crossed.size).toBeLessThan(held.length);
  // A refused exit is tried again.
  const acted = orders.map(({ state }) => (state.variables as { tradingSymbol: string }).tradingSymbol);
  expect([...new Set(acted)].sort()).toEqual([...crossed].map(({ symbol }) => symbol).sort());

  // No position is turned round, whatever became of its order.
  await vi.waitFor(() => expect(orders.every(({ state }) => state.status === 'success')).toBe(true));
  const left = client.holdings();
  for (const [{ symbol }, size] of sizes) expect([0, size]).toContain(left[symbol] ?? 0);
  expect(client.orders.every(({ quantity }) => quantity === 65 * LOTS)).toBe(true);
});

test('a stop loss that is armed again at once waits for what is on its way out', async () => {
  const client = sandbox.exchange.open('xts');
  const contract = sandbox.market.contract('NIFTY 18AUG2026 CE 24500')!;
  const id = Number(contract.ids.xts);
  client.carry(contract, -130, 100);
  const settings = { isNetWise: 1, predefined_sl: 0.05, sl_quantity: '1 E' };
  page = await openRulesPage(sandbox, client, { settings });
  writeSlTarget(page.cache, 'sl', id, {
    value: sandbox.market.price(contract) + 5,
    isManual: true,
    qty: '1/2 E',
  });

  sandbox.faults.set('xts', { kind: 'late', on: 'POST /xts/interactive/orders', delay: 200 });
  let NIFTY = 24_500;
  const risesUntilFlat = () => {
    sandbox.market.step({ NIFTY });
    page.tick();
    NIFTY += 2;
    return NIFTY >= 24_700 && !client.holdings()[contract.symbol];
  };
  await vi.waitUntil(risesUntilFlat, { interval: 10 });
  expect(client.orders.map(({ side, quantity }) => `${side} ${quantity}`)).toEqual(['BUY 65', 'BUY 65']);
});
