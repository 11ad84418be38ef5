// @vitest-environment jsdom
import { enqueueSnackbar } from 'notistack';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { atmValuesKey, writeQuote } from '../../../marketdata';
import {
  applyDeploymentSettings,
  type DeploymentSettings,
  followClock,
  InstrumentIDs,
  navInsDataKey,
  userSettingsKey,
} from '../../../model';
import { clearAllLocalStorageData, createQueryCache } from '../../../model/page';
import type { AtmEntryRule, MultilegRule, TimeBasedEntryRule } from '../../records';
import { handleResetActiveRules } from '../../resetRules';
import { atmEntryRules, multilegRules, timeBasedEntryRules } from '../../ruleLists';
import { described } from '../../testing/steppingRules';
import { findStrikeByPremium } from '../findStrikeByPremium';
import { runAtmPass } from './atmEntry';
import { hasReachedEntry } from './entryLegs';
import type { EntryPage } from './entryPage';
import { placeMultilegNow, runMultilegPass } from './multilegEntry';
import { deleteTimeEntryRule, dropAppliedTimeRules, handleTimeBasedEnterNow, runTimePass } from './timeEntry';

vi.mock('notistack', async (original) => ({ ...(await original<object>()), enqueueSnackbar: vi.fn() }));
vi.mock('../../../marketdata/priceMoves', async (original) => ({
  ...(await original<object>()),
  arePricesFlowing: () => true,
}));
/** An option's id is its strike, negative for a put. */
vi.mock('../../../model/instruments/instrumentLookups', () => ({
  getExchangeId: async (symbol: string) => Number(symbol.split(' ')[3]) * (symbol.includes(' CE ') ? 1 : -1),
}));

/** An option costs 100 at the money, and 10 less for every strike further out. Nothing trades from the tenth on. */
const priceOf = (id: number) => 100 - (id > 0 ? id - 24_500 : 24_500 + id) / 5;

let page: EntryPage;
let searching: Set<string>;
const send = vi.fn<EntryPage['send']>();
const fetchQuote = vi.fn<(id: number) => Promise<unknown>>();
const batches = () =>
  send.mock.calls.map(([{ orders }]) => described(orders).join(', ').replaceAll('NIFTY 11AUG2026 ', ''));
const notices = () => vi.mocked(enqueueSnackbar).mock.calls.map(([text]) => text);
const resetAll = () => handleResetActiveRules(page.contract.cache, true, async () => ({}), false);

beforeEach(() => {
  applyDeploymentSettings({ model: { storeHashKey: 'test' } } as DeploymentSettings);
  clearAllLocalStorageData();
  followClock({ time: new Date('2026-08-10T13:00:00').getTime(), at: 0, rate: 0 });
  vi.clearAllMocks();
  const cache = createQueryCache();
  cache.setQueryData(userSettingsKey, { nifty_hedge_roundoff: 100, isSellFirst: 1 });
  for (const id of [24_500, -24_500]) writeQuote(cache, id, 100);
  send.mockResolvedValue('successful');
  fetchQuote.mockImplementation(async (id) => writeQuote(cache, id, priceOf(id)));
  const contract = {
    underlying: 'NIFTY',
    expiry: '2026-08-11T14:30:00',
    atmStrike: 24_500,
    interval: 50,
    lotSize: 65,
  };
  page = {
    contract: { ...contract, cache, brokerKind: 'xts', fetchQuote },
    atmPremium: () => 200,
    hasAtmSettled: () => true,
    isAtmOld: () => false,
    orderQuantity: 195,
    hedgeFlag: false,
    hedgeDistance: 250,
    send,
  };
  searching = new Set();
});
afterEach(() => vi.useRealTimers());

test.each([
  ['75', 'CE', 24_650],
  ['70', 'CE', 24_700],
  ['75', 'PE', 24_350],
  ['135', 'CE', 24_350],
  ['135', 'PE', 24_650],
  ['5', 'CE', 25_050],
  ['5', 'PE', 24_000],
  ['abc', 'CE', 0],
] as const)('below a premium of %s the %s nearest the money is %d', async (premium, type, strike) => {
  expect(await findStrikeByPremium(premium, type, page.contract)).toBe(strike);
});

test.each([
  [200, '210', 209, false],
  [200, '210', 215, true],
  [200, '190', 190, true],
  [200, '190', 191, false],
  [200, '200', 230, true],
  [200, '190', 0, false],
  [200, '', 100, false],
])('saved at %d, an entry at "%s" is reached by %d: %s', (atmAmount, atmEntryPrice, price, isReached) => {
  expect(hasReachedEntry({ atmAmount, atmEntryPrice }, price)).toBe(isReached);
});

describe('an ATM rule', () => {
  const add = (fields: Partial<AtmEntryRule> = {}) =>
    atmEntryRules.add(page.contract.cache, {
      id: '1',
      entryType: 'ATM',
      strikeType: '2',
      ceStrike: '75',
      peStrike: 'None',
      straddleStrike: 'ATM',
      orderSide: 'SELL',
      quantity: 65,
      hedgeFlag: false,
      atmEntryPrice: '200',
      atmAmount: 190,
      isActive: true,
      ...fields,
    });
  const left = () => atmEntryRules.read(page.contract.cache).map(({ id }) => id);

  test('ends with its contract, by name, and trades no other', async () => {
    const { cache } = page.contract;
    cache.setQueryData(navInsDataKey, {
      instrumentName: 'NIFTY',
      instrumentExpiry: '2026-08-11T14:30:00',
      atmPrice: 24_500,
    });
    add({ contract: 'NIFTY 04AUG2026' });
    add({ id: '2', contract: 'NIFTY 18AUG2026' });
    add({ id: '3', contract: 'NIFTY 11AUG2026' });
    await runAtmPass(page, searching);
    expect(batches()).toEqual(['SELL 65 CE 24650']);
    expect(notices()[0]).toBe('ATM entry at 200 has ended with its contract, NIFTY 04AUG2026.');
    expect(left()).toEqual(['2']);
  });

  test('goes out once, in one batch with the others of its pass and with a hedge for each sold leg', async () => {
    add({ hedgeFlag: true });
    add({
      id: '2',
      entryType: 'SPOT',
      strikeType: '1',
      ceStrike: 'ITM-1',
      peStrike: 'OTM+2',
      orderSide: 'BUY',
      hedgeFlag: true,
    });
    add({ id: '3', entryType: 'SYNT_FUT' });
    writeQuote(page.contract.cache, InstrumentIDs.NIFTY!, 24_500);
    await Promise.all([runAtmPass(page, searching), runAtmPass(page, searching)]);
    expect(batches()).toEqual(['SELL 65 CE 24650, BUY 65 CE 24900, BUY 65 CE 24450, BUY 65 PE 24400']);
    expect(send.mock.lastCall?.[0].isSellFirstCheck).toBe(true);
    expect(notices()).toEqual(['ATM triggered and SELL order placed', 'SPOT triggered and BUY order placed']);
    expect(left()).toEqual(['3']);
  });

  test('of the spot counts its strikes from an ATM strike that has followed', async () => {
    writeQuote(page.contract.cache, InstrumentIDs.NIFTY!, 24_560);
    add({ entryType: 'SPOT', atmEntryPrice: '24550', atmAmount: 24_500, strikeType: '1', ceStrike: 'ATM' });
    await runAtmPass({ ...page, hasAtmSettled: () => false }, searching);
    const contract = { ...page.contract, atmStrike: 24_550 };
    await runAtmPass({ ...page, contract }, searching);
    expect(batches()).toEqual(['SELL 65 CE 24550']);
  });

  test('is not made, now or later, where the strike limit refuses its put', async () => {
    const { cache } = page.contract;
    cache.setQueryData(userSettingsKey, { max_strike: 0 });
    add({ strikeType: '1', ceStrike: 'ATM', peStrike: 'ATM' });
    for (const atmPrice of [24_450, 24_500]) {
      cache.setQueryData(atmValuesKey, { NIFTY: { atmPrice } });
      await runAtmPass(page, searching);
    }
    expect([batches(), left()]).toEqual([[], []]);
    expect(notices()).toEqual([
      expect.stringMatching(/^ATM entry at 200 was not made: Selected strike 24500 /),
    ]);
  });

  test('names a leg without a strike, stays without any, and claims no order that was refused', async () => {
    add({ peStrike: '-1' });
    add({ id: '2', ceStrike: '-1' });
    send.mockResolvedValue('refused');
    await runAtmPass(page, searching);
    expect(notices()).toEqual([expect.stringContaining('no strike was found for PE -1')]);
    expect(left()).toEqual(['2']);
  });

  test.each([
    [
      'deleted',
      () =>
        atmEntryRules.change(
          page.contract.cache,
          () => true,
          () => null,
        ),
    ],
    [
      'saved anew',
      () =>
        atmEntryRules.change(
          page.contract.cache,
          () => true,
          (rule) => ({ ...rule, atmAmount: 195 }),
        ),
    ],
    ['reset', resetAll],
  ])('sends nothing when it is %s during its search', async (_, overtake) => {
    add();
    await Promise.all([runAtmPass(page, searching), overtake()]);
    expect(batches()).toEqual([]);
  });

  test('whose search has failed says so, lets the others go, and searches again after 5 s', async () => {
    vi.useFakeTimers();
    vi.spyOn(console, 'error').mockReturnValueOnce();
    add();
    add({ id: '2', strikeType: '3', ceStrike: '24800' });
    fetchQuote.mockRejectedValueOnce(new Error('down'));
    for (const wait of [4999, 1, 0]) {
      await runAtmPass(page, searching);
      if (wait) expect(batches()).toEqual(['SELL 65 CE 24800']);
      vi.advanceTimersByTime(wait);
    }
    expect(batches()).toEqual(['SELL 65 CE 24800', 'SELL 65 CE 24650']);
    expect(notices().filter((text) => String(text).includes('could not be fetched'))).toHaveLength(1);
  });
});

test('a multi-leg rule waits for its contract, then places its ladder, hedges first', () => {
  const ladder = {
    straddleStrike: 'OTM+1',
    strikeNumber: '2',
    quantity: 65,
    orderSide: 'SELL',
    hedgeFlag: true,
  };
  multilegRules.add(page.contract.cache, {
    id: '1',
    atmEntryPrice: 200,
    atmAmount: 220,
    ...ladder,
  } as MultilegRule);
  runMultilegPass({ ...page, contract: { ...page.contract, lotSize: 0 } });
  expect(batches()).toEqual([]);
  runMultilegPass(page);
  runMultilegPass(page);
  expect(batches()).toEqual([
    'SELL 65 CE 24550, SELL 65 PE 24450, SELL 65 CE 24600, SELL 65 PE 24400, BUY 130 CE 24900, BUY 130 PE 24100',
  ]);
  expect(send.mock.lastCall?.[0].isSellFirstCheck).toBeUndefined();
});

describe('a time rule', () => {
  const add = (fields: Partial<TimeBasedEntryRule> = {}) =>
    timeBasedEntryRules.add(page.contract.cache, {
      id: '1',
      strikeType: '2',
      orderSide: 'SELL',
      ceStrike: '0',
      peStrike: '75',
      qty: '65',
      time: '01:00:00 PM',
      ...fields,
    });

  test('waits for the ATM strike, goes out once and in its turn, also when the form drops it meanwhile', async () => {
    add();
    add({ id: '2', strikeType: '1', ceStrike: 'ATM', peStrike: 'None', qty: '0' });
    add({ id: '3', time: '01:00:01 PM' });
    page.hedgeFlag = true;
    await runTimePass({ ...page, contract: { ...page.contract, atmStrike: 0 } });
    await Promise.all([runTimePass(page), runTimePass(page), dropAppliedTimeRules(page.contract.cache)]);
    expect(batches()).toEqual(['SELL 65 PE 24350, BUY 65 PE 24100', 'SELL 195 CE 24500, BUY 195 CE 24800']);
    expect(timeBasedEntryRules.read(createQueryCache())).toMatchObject([{ id: '1', time: '01:00:01 PM' }]);
  });

  test.each([
    ['deleted', () => deleteTimeEntryRule(page.contract.cache, '1')],
    ['reset', resetAll],
  ])('sends nothing when it is %s during its search', async (_, overtake) => {
    add();
    await Promise.all([runTimePass(page), overtake()]);
    expect(batches()).toEqual([]);
  });

  test.each([
    ['10:59:00 AM', '11:01:00', 1],
    ['10:59:00 AM', '11:01:01', 0],
    ['09:00:00 AM', '09:14:59', undefined],
    ['09:15:00 AM', '09:15:02', undefined],
    ['09:15:00 AM', '09:15:03', 1],
    ['09:00:00 AM', '09:16:59', 1],
    ['10:59:00 AM', '10:59:00', 0, '2026-08-09'],
  ])('of %s is made at %s: %s', async (time, clock, made, day = '2026-08-10') => {
    const setClock = (text: string) =>
      followClock({ time: new Date(`2026-08-10T${text}`).getTime(), at: 0, rate: 0 });
    add({ time, addedAt: new Date(`${day}T10:00`).getTime() });
    setClock(clock);
    await runTimePass(page);
    await runTimePass(page);
    expect(batches()).toHaveLength(made ?? 0);
    expect(notices()).toHaveLength(made === 0 ? 1 : 0);
  });

  test.each([
    ['quantity', { qty: '' }],
    ['strike', { ceStrike: '', peStrike: 'None' }],
  ])('that has no %s in the form says so when it is to be placed at once', async (missing, fields) => {
    const row = { strikeType: '1', orderSide: 'SELL', ceStrike: 'ATM', peStrike: 'ATM', qty: '65', time: '' };
    await handleTimeBasedEnterNow(page, { ...row, ...fields } as TimeBasedEntryRule);
    expect(batches()).toEqual([]);
    expect(notices()).toEqual([expect.stringContaining(`no ${missing}`)]);
  });

  test('that is overtaken by a sleep during its search is not made', async () => {
    add();
    const pass = runTimePass(page);
    followClock({ time: new Date('2026-08-10T15:00:00').getTime(), at: 0, rate: 0 });
    await pass;
    expect(batches()).toEqual([]);
    expect(notices()).toEqual([expect.stringContaining('Entry at 01:00:00 PM on 10 Aug was not made')]);
  });

  test('whose search has failed says so and is spent', async () => {
    vi.spyOn(console, 'error').mockReturnValueOnce();
    add();
    fetchQuote.mockRejectedValueOnce(new Error('down'));
    await runTimePass(page);
    await runTimePass(page);
    expect(batches()).toEqual([]);
    expect(notices()).toEqual([expect.stringContaining('Entry at 01:00:00 PM')]);
  });
});

test('neither a timed nor a multi-leg entry is made where the strike limit refuses its put', async () => {
  const { cache } = page.contract;
  cache.setQueryData(userSettingsKey, { max_strike: 0 });
  cache.setQueryData(atmValuesKey, { NIFTY: { atmPrice: 24_450 } });
  const timed = { strikeType: '1', ceStrike: 'ATM', peStrike: 'ATM', qty: '65', time: '01:00:00 PM' };
  timeBasedEntryRules.add(cache, { id: '1', orderSide: 'SELL', ...timed } as TimeBasedEntryRule);
  const ladder = {
    straddleStrike: 'ATM',
    strikeNumber: '1',
    quantity: 65,
    atmEntryPrice: 200,
    atmAmount: 220,
  };
  const rule = { id: '1', orderSide: 'SELL', ...ladder } as MultilegRule;
  multilegRules.add(cache, rule);
  await runTimePass(page);
  runMultilegPass(page);
  await placeMultilegNow(page, rule);
  expect(batches()).toEqual([]);
  expect(notices()).toHaveLength(3);
});
