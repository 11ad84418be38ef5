// @vitest-environment jsdom
import { enqueueSnackbar } from 'notistack';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { orderBookKey } from '../../../execution';
import { sideOrdersOf } from '../../../execution/underway';
import { atmValuesKey, readQuote } from '../../../marketdata';
import { userSettingsKey } from '../../../model';
import { getStoredValue } from '../../../model/page';
import { initialAutoDeltaRule } from '../../../rulescreens/autoDelta/deltaForm';
import { type AutoDeltaRule, DELTA_CHECKS } from '../../records';
import { storedAutoDeltaRule } from '../../storedKeys';
import { held, idOf, legText, type ManagedBook, openManagedBook } from '../../testing/managedBook';
import { waitsFor } from '../heldBackBy';
import { type DeltaBook, decideAdjustment, namedStrikes, premiumsOf } from './adjustments';
import { AutoDeltaEngine, type DeltaPage } from './deltaEngine';
import { executedRule, isTriggered, saveAutoDeltaRule, writeAutoDeltaRule } from './deltaRule';

vi.mock('notistack', async (original) => ({
  ...(await original()),
  enqueueSnackbar: vi.fn(),
  closeSnackbar: vi.fn(),
}));
vi.mock('../optionPrices', async (original) => ({
  ...(await original()),
  optionPrices: async () => ({ priceOf: (symbol: string) => readQuote(book.cache, idOf(symbol)) }),
}));

const ruleOf = (values: Partial<AutoDeltaRule> = {}): AutoDeltaRule => ({
  ...initialAutoDeltaRule,
  ...{ fromDelta: '15', toDelta: '5', fromDeltaPE: '-10', toDeltaPE: '-5' },
  ...values,
});

/** Every option costs 100 at the money, and 20 less for each strike away from it. */
const priceOf = (symbol: string) => {
  const [, expiry, type, strike] = symbol.split(' ');
  const price = 100 - ((Number(strike) - 24_000) / 50) * (type === 'CE' ? 20 : -20);
  return price > 0 ? price * (expiry === '29DEC2026' ? 1 : 2) : undefined;
};
const bookOf = (netValueCE: number, netValuePE: number, ...positions: DeltaBook['positions']): DeltaBook => ({
  ...{ underlying: 'NIFTY', expiry: '29DEC2026', atmStrike: 24_000, lotSize: 10, hedgeDistance: 100 },
  ...{ netValueCE, netValuePE, positions, priceOf },
});
const callHeavy = bookOf(14_000, 10_000);
const shorts = [
  held('CE 24050', -100),
  held('CE 24100', -100),
  held('PE 23900', -100),
  held('PE 23950', -30),
];
const shifting = { method: '5' } as const;

it.each<[string, Partial<AutoDeltaRule>, DeltaBook, string | undefined]>([
  ['sells the light side', { strike: 'OTM+1' }, callHeavy, 'SELL 50 PE 23950'],
  ['sells calls against heavy puts', {}, bookOf(10_000, 14_000), 'SELL 40 CE 24000'],
  ['sells more with a hedge', { hedgeFlag: true }, callHeavy, 'SELL 90 PE 24000, BUY 90 PE 23900'],
  [
    'buys the heavy side',
    { method: '2', hedgeFlag: true, strikeType: '3', strike: '24050' },
    callHeavy,
    'BUY 50 CE 24050',
  ],
  ['buys and sells by turns', { method: '3' }, bookOf(13_000, 10_000), 'BUY 20 CE 24000, SELL 10 PE 24000'],
  [
    'counts a lot that passes the target',
    { method: '3' },
    { ...bookOf(12_000, 10_000), lotSize: 75 },
    'BUY 75 CE 24000',
  ],
  ['buys no more of what is bought already', { method: '3' }, bookOf(-5000, 14_000), ''],
  ['places nothing without a price', { strike: 'OTM+9' }, callHeavy, ''],
  ['counts no move that brings nothing', { hedgeFlag: true }, { ...callHeavy, hedgeDistance: 0 }, ''],
  ['sells spreads', { method: '4', toDelta: '30' }, callHeavy, 'SELL 40 PE 24000, SELL 40 CE 24000'],
  [
    'caps spreads without an end',
    { method: '4', toDelta: '0', maxQty: '25' },
    callHeavy,
    'SELL 20 PE 24000, SELL 20 CE 24000',
  ],
  ['sells no spreads without an end', { method: '4', toDelta: '0' }, callHeavy, ''],
  [
    'brings the farthest put closer',
    shifting,
    bookOf(14_000, 10_000, ...shorts),
    'exit BUY 100 PE 23900, SELL 100 PE 23950',
  ],
  [
    'takes the nearest call away at the limit',
    { ...shifting, maxShiftStrike: 'OTM+1', shiftingStrike: '2' },
    bookOf(12_000, 10_000, ...shorts),
    'exit BUY 40 CE 24050, SELL 40 CE 24150',
  ],
  [
    'risks off as far as it takes',
    { ...shifting, shiftingMethod: '2', maxShiftStrike: 'OTM+3', shiftingStrike: '4' },
    bookOf(10_000, 13_000, ...shorts),
    'exit BUY 30 PE 23950, SELL 30 PE 23800',
  ],
  [
    'shifts in the expiry of the position',
    shifting,
    bookOf(12_000, 10_000, held('CE 24100', -100), held('PE 23900', -100, '05JAN2027')),
    'exit BUY 40 05JAN2027 PE 23900, SELL 40 05JAN2027 PE 23950',
  ],
  ['does not shift without a sold put', shifting, bookOf(14_000, 10_000, shorts[0]!), undefined],
])('%s', (_, values, deltaBook, orders) => {
  const rule = ruleOf(values);
  const adjustment = decideAdjustment(rule, deltaBook, namedStrikes(rule, deltaBook));
  expect(adjustment?.orders.map(legText).join(', ')).toBe(orders);
});

it('says that spreads are capped below a lot', () => {
  const rule = ruleOf({ method: '4', toDelta: '0', maxQty: '4' });
  const adjustment = decideAdjustment(rule, callHeavy, namedStrikes(rule, callHeavy));
  expect(adjustment).toMatchObject({ orders: [], why: '"Max Qty" is less than a lot.' });
});

it('gives the light side of a spread the higher premium', () => {
  const rule = ruleOf({ method: '4', premiumOne: '100', premiumTwo: '20' });
  expect(premiumsOf(rule, callHeavy)).toEqual({ CE: 20, PE: 100 });
});

const band = { checkMethod: '2', fromDeltaPE: '20', upperBound: 130, lowerBound: 80 } as const;

it.each<[Partial<AutoDeltaRule>, number, number | undefined, boolean]>([
  [{}, 20, undefined, true],
  [{}, 15, undefined, false],
  [{}, -20, undefined, true],
  [{}, 0, undefined, false],
  [band, 99, 130, false],
  [band, 0, 79, true],
  [band, 0, undefined, false],
])('is triggered or not, case %#', (values, delta, price, expected) => {
  expect(isTriggered(ruleOf(values), delta, price)).toBe(expected);
});

it.each([
  [false, 11, 200, { upperBound: 215, lowerBound: 180, isNeedRecheck: true }],
  [true, 10, 200, { upperBound: 130, lowerBound: 80, isNeedRecheck: false }],
  [false, 0, undefined, { upperBound: 130, lowerBound: 80 }],
])('moves the band after an execution, case %#', (isNeedRecheck, miss, price, next) => {
  expect(executedRule(ruleOf({ ...band, isNeedRecheck }), miss, price)).toMatchObject({
    ...next,
    currentCount: 1,
  });
});

let book: ManagedBook;
let pass: () => Promise<void>;
const guard = { current: false };
beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2026-12-14T10:00') });
  book = openManagedBook();
  book.hold(held('CE 24000', -130), held('PE 24000', -65));
  book.quote({ 'CE 24000': 100, 'PE 24000': 100 });
  guard.current = false;
  const engine = new AutoDeltaEngine();
  const page = { ...book.page, hedgeDistance: 0, guard, raiseGuard: vi.fn(), clearRequest: vi.fn() };
  pass = async () => {
    await Promise.all([engine.pass(page as unknown as DeltaPage), vi.advanceTimersByTimeAsync(250)]);
  };
});
afterEach(() => vi.useRealTimers());

it('executes once in five seconds, and removes the rule after its last execution', async () => {
  saveAutoDeltaRule(book.cache, ruleOf({ maxCount: '2' }));
  for (const count of [1, 2, 2]) {
    await Promise.all([pass(), pass()]);
    await pass();
    expect(book.sent).toEqual(Array(count).fill('SELL 65 PE 24000'));
    await vi.advanceTimersByTimeAsync(5000);
  }
  expect(getStoredValue(storedAutoDeltaRule)).toBeNull();
  expect(vi.mocked(enqueueSnackbar).mock.lastCall?.[0]).toMatch(/^Auto Delta rule has been removed/);
});

it.each([
  ['an order update has just come', () => Object.assign(guard, { current: true })],
  [
    'an order is new',
    () => book.cache.setQueryData(orderBookKey(1), { data: { result: [{ OrderStatus: 'New' }] } }),
  ],
  [
    'a position has no price',
    () => book.hold(held('CE 24000', -130), held('PE 24000', -65), held('PE 23000', -65)),
  ],
  [
    'the page shows but what has expired the day before',
    () => book.hold(held('CE 24000', -130, '11DEC2026'), held('PE 24000', -65, '11DEC2026')),
  ],
])('waits while %s', async (_, before) => {
  saveAutoDeltaRule(book.cache, ruleOf());
  before();
  await pass();
  expect([book.sent, getStoredValue(storedAutoDeltaRule)?.currentCount]).toEqual([[], 0]);
});

it.each<[string, Partial<AutoDeltaRule>, RegExp]>([
  ['for want of a price', { strike: 'OTM+9' }, /no price/],
  ['because nothing would help', { hedgeFlag: true }, /nearer to its target/],
])('says so where it trades nothing %s', async (_, values, notice) => {
  saveAutoDeltaRule(book.cache, ruleOf(values));
  await pass();
  expect(book.sent).toEqual([]);
  expect(vi.mocked(enqueueSnackbar).mock.lastCall?.[0]).toMatch(notice);
});

it('waits for a while if a stop loss at the broker may just have filled', async () => {
  const stop = { id: '1', quantity: 130, unfilled: 130, isStop: true };
  sideOrdersOf(book.cache, 1, held('CE 24000', -130).tradingSymbol, 'BUY').addResting(stop);
  saveAutoDeltaRule(book.cache, ruleOf());
  await pass();
  expect(book.sent).toEqual([]);
  await vi.advanceTimersByTimeAsync(10_000);
  await pass();
  expect(book.sent).toEqual(['SELL 65 PE 24000']);
});

it('says for which order it waits, and waits for no stop loss that has not been reached', async () => {
  const row = { AppOrderID: 1, OrderStatus: 'New', OrderSide: 'BUY', OrderQuantity: 65, LeavesQuantity: 65 };
  const list = (more: object = {}) =>
    book.cache.setQueryData(orderBookKey(1), { data: { result: [{ ...row, ...more }] } });
  saveAutoDeltaRule(book.cache, ruleOf());
  list();
  await pass();
  expect([book.sent, waitsFor(book.cache, 'Auto delta', 'an order')]).toEqual([[], true]);
  list({ OrderType: 'StopLimit', OrderStopPrice: 300 });
  await pass();
  expect([book.sent, waitsFor(book.cache, 'Auto delta', 'an order')]).toEqual([['SELL 65 PE 24000'], false]);
});

it.each([
  [
    'it has filled, while the rule pauses',
    () => {
      book.cache.removeQueries({ queryKey: orderBookKey(1) });
      guard.current = true;
    },
  ],
  ['the trader has deleted the rule', () => writeAutoDeltaRule(book.cache, null)],
])('names an order no longer once %s', async (_, happen) => {
  saveAutoDeltaRule(book.cache, ruleOf());
  book.cache.setQueryData(orderBookKey(1), { data: { result: [{ OrderStatus: 'New' }] } });
  await pass();
  happen();
  await pass();
  expect(waitsFor(book.cache, 'Auto delta', 'an order')).toBe(false);
});

it('does not count what the strike limit refuses, and goes on once that lets it', async () => {
  book.quote({ 'PE 23950': 80 });
  book.cache.setQueryData(atmValuesKey, { NIFTY: { atmPrice: 24_000 } });
  book.cache.setQueryData(userSettingsKey, { max_strike: 3 });
  saveAutoDeltaRule(book.cache, ruleOf({ strike: 'OTM+1' }));
  const later = async () => {
    await vi.advanceTimersByTimeAsync(5000);
    await pass();
  };
  await pass();
  await later();
  expect([book.sent, getStoredValue(storedAutoDeltaRule)?.currentCount]).toEqual([[], 0]);
  expect(waitsFor(book.cache, 'Auto delta', 'the strike limit')).toBe(true);
  book.cache.setQueryData(atmValuesKey, { NIFTY: { atmPrice: 24_100 } });
  await later();
  expect(book.sent).toEqual(['SELL 130 PE 23950']);
});

it('says why nothing comes of "Delta Now", though the rule may not be due again', async () => {
  vi.mocked(enqueueSnackbar).mockClear();
  book.quote({ 'PE 23950': 80 });
  book.cache.setQueryData(atmValuesKey, { NIFTY: { atmPrice: 24_000 } });
  book.cache.setQueryData(userSettingsKey, { max_strike: 2 });
  saveAutoDeltaRule(book.cache, ruleOf({ strike: 'OTM+1' }));
  await pass();
  await vi.advanceTimersByTimeAsync(4000);
  expect(vi.mocked(enqueueSnackbar).mock.lastCall?.[0]).toContain('max strike range OTM2');
});

it('neither counts what its broker refuses nor moves its band, and tries again in a while', async () => {
  const ofSpot = { checkMethod: DELTA_CHECKS.SPOT, fromDelta: '15', fromDeltaPE: '15' };
  const move = (spotPrice: number) => book.cache.setQueryData(atmValuesKey, { NIFTY: { spotPrice } });
  move(24_000);
  saveAutoDeltaRule(book.cache, ruleOf(ofSpot));
  move(24_020);
  const stored = () => {
    const { currentCount, upperBound } = getStoredValue(storedAutoDeltaRule)!;
    return [book.sent.length, currentCount, upperBound];
  };
  book.answer.mockResolvedValueOnce('refused');
  await pass();
  await vi.advanceTimersByTimeAsync(6000);
  await pass();
  expect(stored()).toEqual([1, 0, 24_015]);
  await vi.advanceTimersByTimeAsync(4000);
  await pass();
  expect(stored()).toEqual([2, 1, 24_035]);
});

it('shifts nothing onto a hedge, says so while that is in its way, and goes on after that', async () => {
  const shorts = [held('CE 24000', -130), held('PE 24000', -65)];
  book.hold(...shorts, held('CE 24050', 130));
  book.quote({ 'CE 24000': 200, 'CE 24050': 20 });
  saveAutoDeltaRule(book.cache, ruleOf({ ...shifting, maxShiftStrike: 'OTM+1' }));
  for (let second = 0; second < 12; second += 1) {
    await pass();
    await vi.advanceTimersByTimeAsync(750);
  }
  expect([book.sent, waitsFor(book.cache, 'Auto delta', 'a hedge')]).toEqual([[], true]);
  book.hold(...shorts);
  await pass();
  expect(book.sent).toEqual(['roll: exit BUY 130 CE 24000, SELL 130 CE 24050']);
});

it('sends and writes nothing when the rule is deleted during its search', async () => {
  saveAutoDeltaRule(book.cache, ruleOf());
  const running = pass();
  writeAutoDeltaRule(book.cache, null);
  await running;
  expect([book.sent, getStoredValue(storedAutoDeltaRule)]).toEqual([[], null]);
});

it('is not misled at the opening by a put that has not traded yet', async () => {
  vi.setSystemTime(new Date('2026-12-15T09:14:50'));
  book.hold(held('CE 24000', -130), held('PE 24000', -130));
  book.quote({ 'CE 24000': 110, 'PE 24000': 110 });
  saveAutoDeltaRule(book.cache, ruleOf());
  vi.setSystemTime(new Date('2026-12-15T09:15:04'));
  book.quote({ 'CE 24000': 50 });
  await pass();
  expect(book.sent).toEqual([]);
  book.quote({ 'PE 24000': 90 });
  await pass();
  expect(book.sent).toEqual(['SELL 130 CE 24000']);
});

it('is not misled by a move of which only the call has come yet', async () => {
  book.hold(held('CE 24000', -130), held('PE 24000', -130));
  saveAutoDeltaRule(book.cache, ruleOf());
  book.quote({ 'CE 24000': 200 });
  setTimeout(() => book.quote({ 'PE 24000': 200 }), 100);
  await pass();
  expect([book.sent, getStoredValue(storedAutoDeltaRule)?.currentCount]).toEqual([[], 0]);
});

const outweighed = { 'CE 24000': -130, 'PE 24000': -65, 'PE 24100': 130 };
it.each<[string, Record<string, number>, AutoDeltaRule['method'], string[]]>([
  ['nothing while a hedge is all that is left of the calls', { 'CE 24100': 130, 'PE 24000': -130 }, '2', []],
  ['back calls while hedges outweigh the sold puts', outweighed, '2', ['BUY 65 CE 24000']],
  ['no more of such hedges', outweighed, '3', []],
])('buys %s', async (_, lots, method, sent) => {
  book.hold(...Object.entries(lots).map(([option, units]) => held(option, units)));
  book.quote({ 'CE 24100': 80, 'PE 24100': 80 });
  saveAutoDeltaRule(book.cache, ruleOf({ method }));
  await pass();
  expect([book.sent, getStoredValue(storedAutoDeltaRule)?.currentCount]).toEqual([sent, sent.length]);
});

it('takes no due recheck into a rule that is saved again: one by delta would never end it', async () => {
  saveAutoDeltaRule(book.cache, ruleOf({ fromDelta: '500', isNeedRecheck: true }));
  await pass();
  expect(book.sent).toEqual([]);
});

it('stores no band without a price', () => {
  expect(saveAutoDeltaRule(book.cache, ruleOf(band))).toBe(false);
  expect(getStoredValue(storedAutoDeltaRule)).toBeNull();
});
