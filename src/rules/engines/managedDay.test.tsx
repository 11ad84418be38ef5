// @vitest-environment jsdom
import { act } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Sandbox, startSandbox, type TradingAccount } from '../../../sandbox';
import { exitMultiplePositionsMutationKey } from '../../execution';
import { atmValuesKey } from '../../marketdata';
import { InstrumentIDs, type PriceRuleRow, pause, positionsStoryKey } from '../../model';
import { initialPriceRule, useInstrumentStoreContext, useOrderStoreContext } from '../../model/page';
import { writeSlTarget } from '../../orderupdates/page';
import { InteractiveTestWorker } from '../../orderupdates/testing/port';
import { freshRow } from '../../rulescreens/rolling/rollingRows';
import type { RollingRuleRow } from '../records';
import { openRulesPage } from '../testing/rulesPage';
import { usePriceRuleKeeping } from './price/keepPriceRules';
import { addPriceRule } from './price/priceBook';
import { useRangeCheckRuleExecution } from './price/rangeCheck';
import { useBandRuleKeeping } from './rolling/keepBandRules';
import { addRollingRule } from './rolling/rollingBook';
import { useRollingRuleExecution } from './rolling/rollingEngine';
import { useSpotWiseSlTargetExecution, writeSpotLevel } from './spotWise';

await vi.hoisted(() => import('../../marketdata/testing/nodeSockets'));

let sandbox: Sandbox;
let page: Awaited<ReturnType<typeof openRulesPage>>;
let stores: ReturnType<typeof useInstrumentStoreContext> & ReturnType<typeof useOrderStoreContext>;

const Engines = () => {
  stores = { ...useInstrumentStoreContext(), ...useOrderStoreContext() };
  useSpotWiseSlTargetExecution();
  useBandRuleKeeping();
  usePriceRuleKeeping();
  useRangeCheckRuleExecution();
  useRollingRuleExecution();
  return null;
};

beforeEach(async () => {
  vi.stubGlobal('Worker', InteractiveTestWorker);
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
  localStorage.clear();
  sandbox = await startSandbox();
});
afterEach(async () => {
  page.close();
  await sandbox.stop();
  vi.unstubAllGlobals();
});

const SIZE = 130;
const FRAMES = 240;
const shorts = ['CE 24500', 'PE 24500', 'CE 24800', 'PE 24200'];
const contractOf = (option: string) => sandbox.market.contract(`NIFTY 18AUG2026 ${option}`)!;
const idOf = (option: string) => Number(contractOf(option).ids.xts);

/** A rising market that jumps by 90 points now and then. */
const spotAt = (frame: number) => 24_500 + frame / 2 + 90 * Math.floor(frame / 60) + 6 * Math.sin(frame);

const band = { upperBound: '24550', lowerBound: '24450' };
const straddle = { ...band, rollingStraddleStrike: '24500-NIFTY' };
const strangle = {
  ...band,
  selectedRollingOption: '2',
  ceRollingStrangleStrike: '24800-NIFTY',
  peRollingStrangleStrike: '24200-NIFTY',
} as const;
const difference = () => ({
  ...{ selectedRollingOption: '3', difference: '40', ceStrike: '24500-NIFTY', peStrike: '24500-NIFTY' },
  ...{ ceInstrumentId: idOf('CE 24500'), peInstrumentId: idOf('PE 24500') },
});

test.each<[string, Partial<RollingRuleRow>[], () => Partial<PriceRuleRow>[]]>([
  ['a straddle and a strangle', [straddle, strangle], () => []],
  [
    'a rule for all and a range check',
    [{ ...band, selectedRollingOption: '3' }],
    () => [{ selectedRollingOption: '4', from: 'ITM-1', to: 'OTM+1' }],
  ],
  [
    'a price action and a difference',
    [],
    () => [{ selectedRollingOption: '2', upperBound: '30', lowerBound: '25' }, difference()],
  ],
])('%s beside stop losses, with slow, refused and unclear orders', async (_, rollingRows, priceRows) => {
  const clients = [sandbox.exchange.open('xts'), sandbox.exchange.open('xts')];
  for (const client of clients) {
    for (const option of shorts)
      client.carry(contractOf(option), -SIZE, sandbox.market.price(contractOf(option)));
  }
  page = await openRulesPage(sandbox, clients[0]!, {
    settings: { isNetWise: 1 },
    family: clients.slice(1),
    children: <Engines />,
  });
  const { cache } = page;
  await vi.waitUntil(() => stores.instrumentExpiry && cache.getQueryData(positionsStoryKey(2)));
  act(() => stores.setInstrumentExpiry(stores.indexContractExpirations.NIFTY![1]!.expiry));
  page.tick();

  const place = { cache, underlying: 'NIFTY', indexId: InstrumentIDs.NIFTY! };
  for (const row of rollingRows) addRollingRule({ ...freshRow('NIFTY'), ...row }, place);
  const book = {
    cache,
    positions: cache.getQueryData(positionsStoryKey(1))!.data,
    setRows: stores.setPriceRules,
  };
  act(() =>
    stores.setPriceRules(priceRows().map((row) => addPriceRule({ ...initialPriceRule, ...row }, book)!)),
  );
  // These are reached by the jump that breaks the first band.
  const stopLoss = sandbox.market.price(contractOf('CE 24800')) + 20;
  writeSlTarget(cache, 'sl', idOf('CE 24800'), { value: stopLoss, qty: '1 E' });
  const instrumentId = idOf('PE 24200');
  writeSpotLevel(cache, instrumentId, {
    value: '24560',
    qty: 'close_1',
    instrumentId,
    type: 'SL',
    instrument: 'NIFTY',
  });

  const faults: string[] = [];
  const look = (client: TradingAccount) => {
    const holdings = Object.entries(client.holdings());
    const sold = (type: string) =>
      holdings.reduce((sum, [symbol, size]) => sum - (symbol.includes(type) ? size : 0), 0);
    if (holdings.some(([, size]) => size > 0) || Math.max(sold(' CE '), sold(' PE ')) > 2 * SIZE) {
      faults.push(JSON.stringify(holdings));
    }
  };
  for (const client of clients) client.on('trade', () => look(client));

  const on = 'POST /xts/interactive/orders';
  sandbox.faults.set('xts', { kind: 'refuse', on, chance: 0.2 });
  sandbox.faults.set('xts', { kind: 'dropReply', on, chance: 0.05 });
  sandbox.faults.set('xts', { kind: 'late', on, delay: 150 });
  for (let frame = 0; frame < FRAMES; frame++) {
    const NIFTY = spotAt(frame);
    sandbox.market.step({ NIFTY });
    page.tick();
    cache.setQueryData(atmValuesKey, { NIFTY: { spotPrice: NIFTY, syntheticFuturesPrice: NIFTY } });
    stores.setAtmPrice(Math.round(NIFTY / 50) * 50);
    await pause(25);
  }
  await vi.waitUntil(() => cache.isMutating() === 0, 60_000);

  expect(faults).toEqual([]);
  // On a way up, a roll that has gone through is never needed again.
  const rolls = cache
    .getMutationCache()
    .findAll({
      mutationKey: exitMultiplePositionsMutationKey,
      predicate: ({ state }) => state.data === 'successful',
    })
    .map(({ state }) => JSON.stringify((state.variables as { orders: unknown }).orders));
  expect(rolls).toEqual([...new Set(rolls)]);
  expect(clients.flatMap(({ orders }) => orders.map(({ side }) => side))).toContain('SELL');
});
