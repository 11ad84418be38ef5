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
import { initialAutoDeltaRule } from '../../rulescreens/autoDelta/deltaForm';
import { freshRow } from '../../rulescreens/rolling/rollingRows';
import { autoDeltaRuleKey } from '../keys';
import { AUTO_DELTA_METHODS, type RollingRuleRow } from '../records';
import { openRulesPage } from '../testing/rulesPage';
import { changeAtmLevel, readAtmLevel } from './atmLimits/atmLevels';
import { useAtmLimits } from './atmLimits/useAtmLimits';
import { useDeltaExecuation } from './autoDelta/deltaEngine';
import { saveAutoDeltaRule } from './autoDelta/deltaRule';
import { usePriceRuleKeeping } from './price/keepPriceRules';
import { addPriceRule } from './price/priceBook';
import { useRangeCheckRuleExecution } from './price/rangeCheck';
import { useBandRuleKeeping } from './rolling/keepBandRules';
import { addRollingRule } from './rolling/rollingBook';
import { useRollingRuleExecution } from './rolling/rollingEngine';
import { useSpotWiseSlTargetExecution, writeSpotLevel } from './spotWise';

await vi.hoisted(() => import('../../marketdata/testing/nodeSockets'));

/** An account whose broker answers no order, and what it has been asked for. */
const silent = vi.hoisted(() => ({ id: 0, asked: [] as string[] }));
vi.mock('../../execution/placement/send/sendOrder', async (original) => {
  const { sendOrder } = await original<typeof import('../../execution/placement/send/sendOrder')>();
  const send: typeof sendOrder = (request, account, ...rest) => {
    if (account.id !== silent.id) return sendOrder(request, account, ...rest);
    silent.asked.push(`${request.orderSide} ${request.exchangeInstrumentID}`);
    return new Promise(() => {});
  };
  return { sendOrder: send };
});

let sandbox: Sandbox;
let page: Awaited<ReturnType<typeof openRulesPage>>;
let stores: ReturnType<typeof useInstrumentStoreContext> & ReturnType<typeof useOrderStoreContext>;

const Engines = () => {
  stores = { ...useInstrumentStoreContext(), ...useOrderStoreContext() };
  useDeltaExecuation();
  useSpotWiseSlTargetExecution();
  useAtmLimits();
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
  silent.id = 0;
  page.close();
  await sandbox.stop();
  vi.unstubAllGlobals();
});

const SIZE = 130;
const FRAMES = 240;
const shorts = ['CE 24500', 'PE 24500', 'CE 24800', 'PE 24200'];
const contractOf = (option: string) => sandbox.market.contract(`NIFTY 18AUG2026 ${option}`)!;
const priceOf = (option: string) => sandbox.market.price(contractOf(option));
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
const priceCheck = () => ({
  selectedRollingOption: '1',
  upperBound: String(priceOf('CE 24500') + 30),
  lowerBound: '900',
});
const priceAction = { selectedRollingOption: '2', upperBound: '30', lowerBound: '25' };

const ORDERS = 'POST /xts/interactive/orders';

/** A primary and an account that copies it, both with all the shorts. */
const openDay = async (): Promise<TradingAccount[]> => {
  const clients = [sandbox.exchange.open('xts'), sandbox.exchange.open('xts')];
  for (const client of clients) {
    for (const option of shorts) client.carry(contractOf(option), -SIZE, priceOf(option));
  }
  page = await openRulesPage(sandbox, clients[0]!, {
    settings: { isNetWise: 1 },
    family: clients.slice(1),
    children: <Engines />,
  });
  await vi.waitUntil(() => stores.instrumentExpiry);
  act(() => stores.setInstrumentExpiry(stores.indexContractExpirations.NIFTY![1]!.expiry));
  const strikeMap = page.contracts.map(
    ({ strike, type, ids }) => [`${strike}${type}`, Number(ids.xts)] as const,
  );
  act(() => stores.setStrikePriceMapper(new Map(strikeMap)));
  act(() => moveTo(24_500));
  return clients;
};

const moveTo = (NIFTY: number) => {
  sandbox.market.step({ NIFTY });
  page.tick();
  const legs = { ceInitialInstrumentId: idOf('CE 24500'), peInitialInstrumentId: idOf('PE 24500') };
  const picture = { ...legs, spotPrice: NIFTY, syntheticFuturesPrice: NIFTY };
  page.cache.setQueryData(atmValuesKey, { NIFTY: picture });
  stores.setAtmPrice(Math.round(NIFTY / 50) * 50);
};

const setRollingRules = (...rows: Partial<RollingRuleRow>[]) => {
  const place = { cache: page.cache, underlying: 'NIFTY', indexId: InstrumentIDs.NIFTY! };
  for (const row of rows) addRollingRule({ ...freshRow('NIFTY'), ...row }, place);
};

const setPriceRules = (...rows: Partial<PriceRuleRow>[]) => {
  const { cache } = page;
  const book = {
    cache,
    positions: cache.getQueryData(positionsStoryKey(1))!.data,
    setRows: stores.setPriceRules,
  };
  act(() => stores.setPriceRules(rows.map((row) => addPriceRule({ ...initialPriceRule, ...row }, book)!)));
};

/** Only a rise of the volatility reaches this stop loss. */
const setAtmStopLoss = (qty: string) =>
  changeAtmLevel(page.cache, 'SL', { value: String(priceOf('CE 24500') + priceOf('PE 24500') + 15), qty });

const setAutoDelta = () =>
  saveAutoDeltaRule(page.cache, {
    ...initialAutoDeltaRule,
    ...{ fromDelta: '15', toDelta: '0', fromDeltaPE: '-900', toDeltaPE: '0' },
    ...{ method: AUTO_DELTA_METHODS.SHIFTING, maxCount: '1' },
  });

test.each<[string, () => unknown]>([
  ['a straddle and a strangle', () => setRollingRules(straddle, strangle)],
  [
    'a rule for all and a range check',
    () => {
      setRollingRules({ ...band, selectedRollingOption: '3' });
      setPriceRules({ selectedRollingOption: '4', from: 'ITM-1', to: 'OTM+1' });
    },
  ],
  ['a price action and a difference', () => setPriceRules(priceAction, difference())],
  [
    'a price check, auto delta and an ATM stop loss',
    () => {
      setPriceRules(priceCheck());
      setAutoDelta();
      setAtmStopLoss('E 0.5');
    },
  ],
])('%s beside stop losses, with slow, refused and unclear orders', async (_, setRules) => {
  const clients = await openDay();
  const { cache } = page;
  setRules();
  // The jump that breaks the first band reaches these two levels.
  const stopLoss = priceOf('CE 24800') + 20;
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
  const look = (client: TradingAccount, everSold: Set<string>) => {
    const holdings = Object.entries(client.holdings());
    for (const [symbol, size] of holdings) if (size < 0) everSold.add(symbol);
    // A copying account that has missed a roll gets the next one all the same, and buys what it never sold.
    const isTurned = ([symbol, size]: [string, number]) =>
      size > 0 && (client === clients[0] || everSold.has(symbol));
    const sold = (type: string) =>
      holdings.reduce((sum, [symbol, size]) => sum - (symbol.includes(type) ? size : 0), 0);
    if (holdings.some(isTurned) || Math.max(sold(' CE '), sold(' PE ')) > 2 * SIZE) {
      faults.push(JSON.stringify(holdings));
    }
  };
  for (const client of clients) {
    const everSold = new Set(Object.keys(client.holdings()));
    client.on('trade', () => look(client, everSold));
  }

  sandbox.faults.set('xts', { kind: 'refuse', on: ORDERS, chance: 0.2 });
  sandbox.faults.set('xts', { kind: 'dropReply', on: ORDERS, chance: 0.05 });
  sandbox.faults.set('xts', { kind: 'late', on: ORDERS, delay: 150 });
  for (let frame = 0; frame < FRAMES; frame++) {
    if (frame === 60) sandbox.market.setVolatility({ NIFTY: 0.135 });
    moveTo(spotAt(frame));
    await pause(25);
  }
  // Auto delta waits for five seconds without an order.
  let looks = 0;
  await vi.waitUntil(() => {
    moveTo(spotAt(FRAMES) + (looks++ % 10) / 10);
    return cache.getQueryData(autoDeltaRuleKey)?.currentCount !== 0 && cache.isMutating() === 0;
  });

  expect(faults).toEqual([]);
  expect(readAtmLevel(cache, 'SL')).toBeNull();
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

test.each<[string, () => unknown]>([
  ['a straddle', () => setRollingRules(straddle)],
  ['a price action', () => setPriceRules(priceAction)],
])('a full exit leaves nothing open of what %s moves at the same jump', async (_, setRules) => {
  const clients = await openDay();
  setRules();
  setAtmStopLoss('E 1');
  sandbox.faults.set('xts', { kind: 'late', on: ORDERS, delay: 150 });
  sandbox.market.setVolatility({ NIFTY: 0.135 });
  moveTo(24_590);

  // The exit may come before the rule's sale, and call that off.
  await pause(3000);
  for (const client of clients) await expect.poll(() => client.holdings()).toEqual({});
});

test.each<[string, () => unknown, string[]]>([
  ['a rule for all', () => setRollingRules({ ...band, selectedRollingOption: '3' }), shorts],
  ['a straddle', () => setRollingRules(straddle), ['CE 24500', 'PE 24500']],
])('a silent family broker does not hold back the next rolls of %s', async (_, setRules, rolled) => {
  const [primary] = await openDay();
  setRules();
  Object.assign(silent, { id: 2, asked: [] });
  const sales = () => primary!.orders.filter(({ side }) => side === 'SELL').length;
  for (const [place, spot] of [24_560, 24_660, 24_760].entries()) {
    let looks = 0;
    const hasRolled = () => {
      moveTo(spot + (looks++ % 10) / 10);
      return sales() === (place + 1) * rolled.length;
    };
    await vi.waitUntil(hasRolled, { timeout: 5000, interval: 100 });
  }
  // The silent account is asked once to buy each option back, and not yet to sell.
  expect(silent.asked.sort()).toEqual(rolled.map((option) => `BUY ${idOf(option)}`).sort());
});

test('a silent family broker does not hold back the roll of what a stop loss has left', async () => {
  const [primary] = await openDay();
  Object.assign(silent, { id: 2, asked: [] });
  const stopLoss = { value: priceOf('CE 24500') - 5, qty: '1/2 E' };
  writeSlTarget(page.cache, 'sl', idOf('CE 24500'), stopLoss);
  let looks = 0;
  const sees = (spot: number, count: number) => () => {
    moveTo(spot + (looks++ % 10) / 10);
    return primary!.orders.length === count;
  };
  await vi.waitUntil(sees(24_500, 1), { timeout: 5000, interval: 100 });
  setRollingRules(straddle);
  await vi.waitUntil(sees(24_560, 5), { timeout: 5000, interval: 100 });
});
