// @vitest-environment jsdom
import { enqueueSnackbar } from 'notistack';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { registerOrderBook } from '../../../execution/reports';
import { emptyBook } from '../../../execution/testing/market';
import { atmValuesKey, readQuote, writeQuote } from '../../../marketdata';
import {
  followClock,
  navInsDataKey,
  now,
  type PositionsStoryRow,
  type PriceRuleRow,
  userSettingsKey,
} from '../../../model';
import { initialPriceRule } from '../../../model/page';
import { replaceStoredLines } from '../../descriptions';
import { priceCheckRuleKey } from '../../keys';
import { held, idOf, type ManagedBook, openManagedBook, settle } from '../../testing/managedBook';
import { findPriceCheckStrike } from '../../ticks/priceCheckStrike';
import { finishPriceRules } from '../../ticks/priceRules';
import { waitsFor } from '../heldBackBy';
import { storyOf } from '../heldPositions';
import { endPriceRules, followShorts } from './keepPriceRules';
import { passedLevelRefusal } from './passedLevel';
import { addPriceRule, deletePriceRule } from './priceBook';
import { readDiffRules } from './priceRecords';
import { RangeCheck, rangeCheckStrike } from './rangeCheck';
import { validatePriceRule } from './validatePriceRule';

vi.mock('notistack', async (original) => ({
  ...(await original()),
  enqueueSnackbar: vi.fn(),
  closeSnackbar: vi.fn(),
}));
vi.mock('../optionPrices', async (original) => ({
  ...(await original()),
  optionPrices: async () => ({ idOf, priceOf: (symbol: string) => readQuote(book.cache, idOf(symbol)) }),
}));
const isLeaving = vi.hoisted(() => vi.fn(() => false));
vi.mock('../../../execution/underway', async (original) => ({ ...(await original()), isLeaving }));

let book: ManagedBook;
let rows: PriceRuleRow[];
const priceBook = () => ({
  cache: book.cache,
  positions: storyOf(book.cache, 1)!,
  setRows: (change: (present: PriceRuleRow[]) => PriceRuleRow[]) => {
    rows = change(rows);
  },
});
const submit = (values: Partial<PriceRuleRow>) => {
  const saved = addPriceRule({ ...initialPriceRule, ...values }, priceBook());
  if (saved) rows = [saved];
  return saved;
};
const change = (...positions: PositionsStoryRow[]) => {
  book.hold(...positions);
  followShorts(rows, priceBook());
};
const notices = () => vi.mocked(enqueueSnackbar).mock.calls.map(([text]) => text);

const CALL = idOf('CE 24000');
const check = { upperBound: '150', lowerBound: '90' };
const action = { selectedRollingOption: '2', upperBound: '20', lowerBound: '20' };
const range = { selectedRollingOption: '4', from: 'OTM+1', to: 'OTM+3' };
const difference = {
  ...{ selectedRollingOption: '3', difference: '30', ceStrike: '24000-NIFTY', peStrike: '23900-NIFTY' },
  ...{ ceInstrumentId: CALL, peInstrumentId: idOf('PE 23900') },
};

beforeEach(() => {
  followClock({ time: new Date('2026-12-28T10:00').getTime(), at: Date.now(), rate: 1 });
  book = openManagedBook();
  book.hold(held('CE 24000', -130));
  rows = [];
});
afterEach(() => {
  vi.resetAllMocks();
  vi.useRealTimers();
  followClock();
});

it('on paper exits at the target, and sells the first strike below it when the position is flat', async () => {
  book = openManagedBook('multitrade', { isPaperMode: 1 });
  book.hold(held('CE 24000', -130));
  book.quote({ 'CE 24050': 150, 'CE 24100': 120 });
  submit(check);
  for (const price of [150, 151]) book.tick(CALL, price);
  await settle();
  expect([book.sent, book.lines()]).toEqual([['exit BUY 130 CE 24000 (PC 24100)'], []]);

  book.hold(held('CE 24000', 0));
  for (const price of [152, 153]) book.tick(CALL, price);
  expect(book.sent.slice(1)).toEqual(['SELL 130 CE 24100']);
  // The engine has taken the last line away, and the trader is typing.
  rows = [{ ...rows[0]!, upperBound: '1' }];
  change(held('CE 24000', 0), held('CE 24100', -130));
  expect(book.lines()).toEqual(['When LTP of 24100CE-NIFTY is greater than 150, move to 24150CE']);
});

it('at XTS needs a price above the target, asks for missing prices, and leaves the new strike to the stream', async () => {
  book.page.fetchQuote.mockImplementation(async (id) => writeQuote(book.cache, id, 200 - (id - CALL) / 20));
  submit(check);
  book.tick(CALL, 150);
  expect(book.lines()).toHaveLength(1);
  book.tick(CALL, 200);
  await settle();
  book.hold(held('CE 24000', 0));
  book.tick(CALL, 201);
  expect(book.sent).toEqual(['exit BUY 130 CE 24000 (PC 25050)']);
  expect(book.cache.getQueryData(priceCheckRuleKey(CALL))).toBeUndefined();
});

it.each([
  ['a put', 'PE 24000', (strike: number) => (strike - 20_000) / 10, 23_450],
  ['none in reach', 'CE 24000', () => 500, 0],
  [
    'where the list ends',
    'CE 24000',
    (strike: number) => ({ 24000: 400, 24050: 360, 24100: 300 })[strike],
    24_100,
  ],
])('searches the strike of %s', async (_, option, priceAt, strike) => {
  expect(await findPriceCheckStrike(held(option, -65), 350, async (each) => priceAt(each))).toBe(strike);
});

it.each([
  ['nothing else happens', () => {}, ['exit BUY 130 CE 24000 (PC 0)'], 0],
  ['the position shrinks', () => book.hold(held('CE 24000', -65)), ['exit BUY 65 CE 24000 (PC 0)'], 0],
  ['the position closes', () => book.hold(held('CE 24000', 0)), [], 0],
  ['the rule is deleted', () => deletePriceRule(rows[0]!, book.cache), [], 0],
  ['another exit begins', () => isLeaving.mockReturnValue(true), [], 1],
])('ends a search that hangs after 5 s, during which %s', async (_, meanwhile, sent, lines) => {
  vi.useFakeTimers();
  book.page.fetchQuote.mockReturnValue(new Promise(() => {}));
  submit(check);
  book.tick(CALL, 151);
  await vi.advanceTimersByTimeAsync(4999);
  meanwhile();
  expect(book.sent).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect([book.sent, book.lines().length]).toEqual([sent, lines]);
});

it.each([
  [120, []],
  [121, ['exit BUY 65 PE 24000 (PA 23950)']],
  [79, ['exit BUY 65 PE 24000 (PA 24050)']],
])('a price action of 20 round 100 does at %s %j', (price, sent) => {
  book.hold(held('PE 24000', -65));
  submit({ selectedRollingOption: '2', upperBound: '5', lowerBound: '20' });
  for (const each of [price, price]) book.tick(idOf('PE 24000'), each);
  expect(book.sent).toEqual(sent);
});

it.each([
  ['check', check],
  ['action', action],
])('a price %s waits for the first prices of the day', async (_, values) => {
  const sentAt = async (time: string) => {
    followClock({ time: new Date(`2026-12-28T${time}`).getTime(), at: Date.now(), rate: 0 });
    for (const price of [151, 152]) book.tick(CALL, price);
    await settle();
    return book.sent.length;
  };
  book.quote({ 'CE 24000': 100, 'CE 24050': 90 });
  submit(values);
  expect([await sentAt('09:15:00.500'), await sentAt('09:15:03')]).toEqual([0, 1]);
});

it.each([
  ['Price check', check, 'PC 24050'],
  ['Price action', action, 'PA 24050'],
])('a "%s" whose exit nobody has taken acts again after ten seconds, and tells of that', async (...trial) => {
  const [rule, values, tag] = trial;
  vi.useFakeTimers();
  book.page.primary.brokerName = 'multitrade';
  book.quote({ 'CE 24000': 100, 'CE 24050': 90 });
  submit(values);
  book.answer.mockResolvedValueOnce('refused');
  const pass = async (seconds: number) => {
    for (let second = 0; second < seconds; second++) {
      book.tick(CALL, 151 + (second % 2));
      await vi.advanceTimersByTimeAsync(1000);
    }
  };
  await pass(10);
  expect(book.sent).toHaveLength(1);
  await pass(9);
  const exit = `exit BUY 130 CE 24000 (${tag})`;
  expect(book.sent).toEqual([exit, exit]);
  expect(notices().map((text) => String(text).split(' triggered')[0])).toEqual([rule]);
});

it.each([
  [true, ', SELL 130 NIFTY 29DEC2026 CE 24050'],
  [false, ''],
])('where a broker sells the next strike (%s), and only there, a notice tells of that', async (...broker) => {
  const [sellsAgain, sale] = broker;
  registerOrderBook(book.cache, 1, { ...emptyBook, sellsAgain: () => sellsAgain });
  submit(action);
  book.tick(CALL, 121);
  await settle();
  expect(notices()).toEqual([`Price action triggered: BUY 130 NIFTY 29DEC2026 CE 24000${sale}`]);
});

it.each([
  ['check', check, 151],
  ['action', { selectedRollingOption: '2', upperBound: '20', lowerBound: '20' }, 121],
])(
  'a price %s ends with its exit, also where a neighbour has been sold at its strike before',
  async (_, values, price) => {
    book = openManagedBook('multitrade', { isPaperMode: 1 });
    const hold = (sold: number, bought: number) => {
      const row = { ...held('CE 24000', bought - sold), closedBuyQuantity: bought, closedSellQuantity: sold };
      change(row);
      finishPriceRules(row, book.page);
    };
    hold(130, 65);
    book.quote({ 'CE 24050': 90 });
    submit(values);
    book.tick(CALL, price);
    await settle();
    hold(260, 65);
    hold(260, 100);
    expect(book.sent).toHaveLength(1);
    hold(260, 130);
    expect(book.sent.slice(1)).toEqual(['SELL 65 CE 24050']);
    // What is left there gets a rule of its own.
    hold(260, 130);
    expect(book.lines()).toHaveLength(1);
  },
);

it('lays a price action that comes back to a strike of today round the present price, and leaves it there', () => {
  submit({ selectedRollingOption: '2', upperBound: '20', lowerBound: '20' });
  const again = { ...held('CE 24050', -65), closedBuyQuantity: 130, closedSellQuantity: 195 };
  book.quote({ 'CE 24050': 150 });
  change(held('CE 24000', 0), again);
  book.tick(idOf('CE 24050'), 170);
  change(held('CE 24000', 0), again);
  expect(book.sent).toEqual([]);
  book.tick(idOf('CE 24050'), 171);
  expect(book.sent).toEqual(['exit BUY 65 CE 24050 (PA 24100)']);
});

it('moves the cheaper leg closer, and follows it with rule and row', () => {
  book.hold(held('CE 24000', -65), held('PE 23900', -130));
  expect(submit(difference)).toBeUndefined();
  expect(notices()).toEqual(['Current option price not available. Please wait for data.']);
  book.quote({ 'CE 24000': 100, 'PE 23900': 80, 'PE 23950': 105 });
  submit(difference);
  for (const price of [110, 120, 121]) book.tick(CALL, price);
  expect([book.sent, book.lines()]).toEqual([['roll: exit BUY 130 PE 23900, SELL 130 PE 23950'], []]);

  change(held('CE 24000', -65), held('PE 23900', 0));
  change(held('CE 24000', -65), held('PE 23900', 0), held('PE 23950', -130));
  expect(book.lines()).toEqual([
    expect.stringContaining('24000-NIFTY CE and 23950-NIFTY PE greater than 30 Points'),
  ]);
  expect(rows).toMatchObject([{ peStrike: '23950-NIFTY', peInstrumentId: 23_951, currentDifference: 16 }]);
  change(held('CE 24000', 0), held('PE 23950', -130));
  expect([book.lines(), readDiffRules(book.cache), rows]).toEqual([[], [], [initialPriceRule]]);
});

it('follows a difference rule to the new strike of its own contract', () => {
  const later = ['PE 23900', 'PE 23950'].map((option, place) => ({
    ...held(option, -65, '05JAN2027'),
    instrumentId: place + 1,
  }));
  book.hold(...later, held('CE 24000', -65), held('PE 23900', -65));
  book.quote({ 'CE 24000': 100, 'PE 23900': 80, 'PE 23950': 105 });
  for (const { instrumentId } of later) writeQuote(book.cache, instrumentId, 95);
  submit(difference);
  book.tick(CALL, 121);
  change(...later, held('CE 24000', -65), held('PE 23900', 0), held('PE 23950', -65));
  expect(readDiffRules(book.cache)).toMatchObject([{ peInstrumentId: idOf('PE 23950') }]);
});

it('keeps two difference rules apart that have come to share a leg', () => {
  const shorts = [held('CE 24000', -65), held('PE 23900', -65), held('PE 23850', -65)];
  book.hold(held('CE 24050', -65), ...shorts);
  book.quote({ 'CE 24050': 100, 'CE 24000': 110, 'PE 23900': 120, 'PE 23850': 100 });
  const first = submit({ ...difference, ceStrike: '24050-NIFTY', ceInstrumentId: idOf('CE 24050') })!;
  const second = submit({ ...difference, peStrike: '23850-NIFTY', peInstrumentId: idOf('PE 23850') })!;
  rows = [first, { ...second, id: '2' }];
  book.tick(idOf('PE 23900'), 131);
  change(held('CE 24050', 0), ...shorts);
  const pairs = () => readDiffRules(book.cache).map(({ ceStrike, peStrike }) => [ceStrike, peStrike]);
  const [moved, other] = [
    ['24000-NIFTY', '23900-NIFTY'],
    ['24000-NIFTY', '23850-NIFTY'],
  ];
  expect([pairs(), rows.map(({ peStrike }) => peStrike), book.lines().length]).toEqual([
    [moved, other],
    ['23900-NIFTY', '23850-NIFTY'],
    2,
  ]);
  deletePriceRule(rows[0]!, book.cache);
  expect(pairs()).toEqual([other]);
  addPriceRule(rows[0]!, priceBook());
  book.tick(idOf('PE 23850'), 79);
  expect(book.sent.at(-1)).toBe('roll: exit BUY 65 PE 23850, SELL 65 PE 23900');
  // The second rule has come to the legs of the first.
  change(held('CE 24000', -65), held('PE 23900', -130));
  expect([pairs(), rows.length, book.lines().length]).toEqual([[moved], 1, 1]);
  expect(notices().at(-1)).toBe(
    'Rule is removed because another rule is present for 24000-NIFTY-23900-NIFTY',
  );
});

it('takes a difference rule for no roll whose leg he has closed himself', () => {
  book.hold(held('CE 24000', -65), held('PE 23900', -130));
  book.quote({ 'CE 24000': 100, 'PE 23900': 80 });
  submit(difference);
  book.hold(held('CE 24000', -65), held('PE 23900', 0));
  book.tick(CALL, 120);
  expect(readDiffRules(book.cache)).not.toMatchObject([{ isApplied: true }]);
});

it('gives up a difference rule whose new leg has not come after 15 s, and says so', () => {
  book.hold(held('CE 24000', -65), held('PE 23900', -130));
  book.quote({ 'CE 24000': 100, 'PE 23900': 80 });
  submit(difference);
  book.answer.mockResolvedValue('refused');
  book.tick(CALL, 120);
  followClock({ time: now() + 15_001, at: Date.now(), rate: 1 });
  book.tick(CALL, 121);
  expect([readDiffRules(book.cache), book.sent.length]).toEqual([[], 1]);
  expect(notices()).toEqual([expect.stringContaining('24000-NIFTY-23900-NIFTY')]);
});

it('keeps the row while there is no short, until that is for good; its lines never outlive the page', () => {
  submit(range);
  replaceStoredLines(book.cache, () => false);
  change(held('CE 24000', 0));
  expect([rows[0]?.isDisabled, book.lines().length]).toEqual([true, 1]);
  endPriceRules(rows, priceBook());
  expect([rows, book.lines()]).toEqual([[initialPriceRule], []]);
  book.cache.clear();
  expect(book.lines()).toEqual([]);
});

it.each([
  ['CE 24050', 1, 3, 24_150],
  ['PE 23950', 1, 3, 23_850],
  ['CE 24100', 1, 3, undefined],
  ['PE 24100', -1, 0, 24_000],
  ['CE 24200', 3, 1, 24_050],
  ['PE 23900', 3, 1, undefined],
])('a range check rolls %s from %i to %i: %s', (option, from, to, strike) => {
  expect(rangeCheckStrike(held(option, -65), { from, to }, 24_000)).toBe(strike);
});

it.each([
  ['successful', 1, 'Range Check Rule Triggered: NIFTY 29DEC2026 CE 24000 rolled to 24150'],
  ['incomplete', 1, 'Range Check order failed for NIFTY 29DEC2026 CE 24000: incomplete'],
  ['refused', 2, 'Range Check order failed for NIFTY 29DEC2026 CE 24000: refused'],
] as const)('after a roll that is %s a range check has sent %i', async (result, count, notice) => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockReturnValue();
  const engine = new RangeCheck();
  book.answer.mockResolvedValue(result);
  submit(range);
  await Promise.all([engine.pass(book.page), engine.pass(book.page)]);
  expect([book.sent, notices()]).toEqual([['roll: exit BUY 130 CE 24000, SELL 130 CE 24150'], [notice]]);
  vi.advanceTimersByTime(10_000);
  change(held('CE 24000', -65));
  await engine.pass(book.page);
  expect(book.sent).toHaveLength(count);
});

it('rolls no further leg when the range check is deleted during a roll, and none without an ATM strike', async () => {
  const engine = new RangeCheck();
  book.hold(held('CE 24000', -65), held('PE 24000', -65));
  submit(range);
  const pass = engine.pass(book.page);
  deletePriceRule(rows[0]!, book.cache);
  await pass;
  submit(range);
  book.cache.setQueryData(navInsDataKey, (chosen) => ({ ...chosen!, atmPrice: null }));
  await engine.pass(book.page);
  expect(book.sent).toHaveLength(1);
});

it.each([
  ['Price check of NIFTY 29DEC2026 CE 24000', check, 'CE 24050', 'exit BUY 65 CE 24000 (PC 24050)'],
  ['Price action of NIFTY 29DEC2026 CE 24000', action, 'CE 24050', 'exit BUY 65 CE 24000 (PA 24050)'],
  [
    'Range check of NIFTY 29DEC2026 CE 24000',
    range,
    'CE 24150',
    'roll: exit BUY 65 CE 24000, SELL 65 CE 24150',
  ],
  [
    'Difference 24000-NIFTY-23900-NIFTY',
    difference,
    'PE 23950',
    'roll: exit BUY 65 PE 23900, SELL 65 PE 23950',
  ],
])('"%s" waits for as long as a hedge is in its way, and says so', async (rule, values, hedge, roll) => {
  vi.useFakeTimers();
  const shorts = [held('CE 24000', -65), held('PE 23900', -65)];
  book.hold(...shorts, held(hedge, 65));
  book.quote({ 'CE 24000': 100, 'CE 24050': 90, 'PE 23900': 80 });
  submit(values);
  const { length } = book.lines();
  const engine = new RangeCheck();
  const pass = async (seconds: number) => {
    for (let second = 0; second < seconds; second += 1) {
      book.tick(CALL, 151);
      await engine.pass(book.page);
      await vi.advanceTimersByTimeAsync(1000);
    }
  };
  await pass(12);
  expect([book.sent, book.lines().length, waitsFor(book.cache, rule, 'a hedge')]).toEqual([[], length, true]);
  book.hold(...shorts);
  await pass(3);
  expect([book.sent, waitsFor(book.cache, rule, 'a hedge')]).toEqual([[roll], false]);
});

it('neither a range check nor a difference closes a leg while its new strike is ruled out', async () => {
  const engine = new RangeCheck();
  book.hold(held('CE 24000', -65), held('PE 23900', -65));
  book.quote({ 'CE 24000': 100, 'PE 23900': 80 });
  book.cache.setQueryData(atmValuesKey, { NIFTY: { atmPrice: 24_000 } });
  book.cache.setQueryData(userSettingsKey, { max_strike: 4 });
  submit(range);
  submit(difference);
  const move = async () => {
    for (const price of [121, 122]) book.tick(CALL, price);
    await engine.pass(book.page);
  };
  await move();
  expect([book.sent, book.lines().length]).toEqual([[], 2]);
  book.cache.setQueryData(userSettingsKey, {});
  await move();
  expect(book.sent).toEqual([
    'roll: exit BUY 65 PE 23900, SELL 65 PE 23950',
    'roll: exit BUY 65 CE 24000, SELL 65 CE 24150',
  ]);
});

it.each([
  ['price check', check],
  ['price action', { selectedRollingOption: '2', upperBound: '20', lowerBound: '20' }],
])('a %s does not exit while its new strike is ruled out', async (_, values) => {
  vi.useFakeTimers();
  book.quote({ 'CE 24050': 120 });
  book.cache.setQueryData(userSettingsKey, { max_strike: 1 });
  submit(values);
  const reach = async (atmPrice: number) => {
    book.cache.setQueryData(atmValuesKey, { NIFTY: { atmPrice } });
    book.tick(CALL, 151);
    await vi.advanceTimersByTimeAsync(3000);
  };
  await reach(24_050);
  expect([book.sent, book.lines().length]).toEqual([[], 1]);
  await reach(24_000);
  expect(book.sent).toHaveLength(1);
});

it.each<[Partial<PriceRuleRow>, string | undefined]>([
  [{ ...range, to: 'OTM+1' }, 'From and To strike cannot be the same'],
  [{ ...difference, peStrike: '' }, 'Please select a PE strike'],
  [{ ...difference, currentDifference: 30 }, 'difference value should be greater than current difference'],
  [{ ...check, upperBound: '' }, 'Add a upper bound value greater than 0'],
  [{ ...check, lowerBound: '9o' }, 'Lower bound must be a valid number'],
  [check, undefined],
])('checks row %#', (values, message) => {
  expect(validatePriceRule({ ...initialPriceRule, ...values }, [held('CE 24000', -65)])).toBe(message);
});

it.each<[Partial<PriceRuleRow>, number, string | undefined]>([
  [check, 149.95, undefined],
  [check, 150, 'Call value should be greater than current LTP 150.00 of 24000 CE'],
  [{ ...check, selectedRollingOption: '2', upperBound: '30' }, 129, undefined],
  [{ ...check, selectedRollingOption: '2', upperBound: '30' }, 69, 'Call value should be greater than 31.00'],
  [range, 100, '24000 CE has reached OTM+1 already, the ATM strike is 24000'],
  [{ ...range, from: 'ITM-1' }, 100, undefined],
])('refuses row %# at %d, if its level is passed', (values, price, refusal) => {
  book.hold(held('CE 24000', -65));
  book.quote({ 'CE 24000': price });
  const answer = passedLevelRefusal({ ...initialPriceRule, ...values }, priceBook());
  if (refusal) expect(answer).toContain(refusal);
  else expect(answer).toBeUndefined();
});
