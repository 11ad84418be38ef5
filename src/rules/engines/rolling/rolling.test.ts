// @vitest-environment jsdom
import { closeSnackbar, enqueueSnackbar } from 'notistack';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { FlowResult } from '../../../execution';
import { registerBookReader, registerOrderBook } from '../../../execution/reports';
import { sideOrdersOf } from '../../../execution/underway';
import { atmValuesKey, syntheticFuturesPriceKey, writeQuote } from '../../../marketdata';
import {
  InstrumentIDs,
  navInsDataKey,
  positionsStoryKey,
  primaryBrokerKey,
  userSettingsKey,
} from '../../../model';
import { createQueryCache, getStoredValue } from '../../../model/page';
import { blankSlTarget, writeSlTarget } from '../../../orderupdates/page';
import { initialRollingRule } from '../../../rulescreens/rolling/rollingRows';
import { priceCheckRuleKey } from '../../keys';
import type { PriceCheckRule, RollingRule, RollingRuleRow } from '../../records';
import { storedRollingRules, storedStraddleRules } from '../../storedKeys';
import { held, idOf, legText, type ManagedBook, openManagedBook, settle } from '../../testing/managedBook';
import { waitsFor } from '../heldBackBy';
import { writeSpotLevel } from '../spotWise';
import { decideRolling, movedRule } from './decideRolling';
import { goOnNamingLegs } from './endedBandRules';
import { keepBandRules } from './keepBandRules';
import { endRulesCutOff } from './refusedBandRolls';
import { addRollingRule, deleteRule, halfIntervalRules } from './rollingBook';
import { followRollingRules } from './rollingEngine';
import { changeBandRules, readBandRules } from './ruleLists';
import { validateForm } from './validateForm';

/** The text of the standing notice. */
const board = vi.hoisted(() => ({ standing: '' }));
vi.mock('notistack', async (original) => ({
  ...(await original()),
  closeSnackbar: vi.fn(() => {
    board.standing = '';
  }),
  enqueueSnackbar: vi.fn((text, options) => {
    if (options?.persist) board.standing = String(text);
  }),
}));

const NIFTY = InstrumentIDs.NIFTY!;
const rowOf = (values: Partial<RollingRuleRow>): RollingRuleRow => ({
  ...initialRollingRule,
  upperBound: '24100',
  lowerBound: '23900',
  ...values,
});
const straddle = rowOf({ rollingStraddleStrike: '24000-NIFTY' });
const strangle = rowOf({
  selectedRollingOption: '2',
  ceRollingStrangleStrike: '24200-NIFTY',
  peRollingStrangleStrike: '23800-NIFTY',
});
const forAll = rowOf({ selectedRollingOption: '3' });
const ruleOf = (values: Partial<RollingRule> = {}): RollingRule => ({
  ...{ upperBound: 24_100, lowerBound: 23_900, isSynth: false, nextInterval: 0, shiftingPoints: 0 },
  ...{ instrumentName: 'NIFTY', selectedRollingOption: '3', transType: 'Sell', derivativeType: 'All' },
  ...values,
});

let book: ManagedBook;
const place = () => ({ cache: book.cache, underlying: 'NIFTY', indexId: NIFTY });
const keep = (...rows: Parameters<ManagedBook['hold']>) =>
  keepBandRules(book.cache, [NIFTY], book.hold(...rows));
const straddleAt = (strike: number, size = -65) => [held(`CE ${strike}`, size), held(`PE ${strike}`, size)];
const selectNextContract = () => {
  const instrumentExpiry = '2027-01-05T14:30:00';
  book.cache.setQueryData(navInsDataKey, (chosen) => ({ ...chosen!, instrumentExpiry }));
};
beforeEach(() => {
  vi.useFakeTimers({ shouldAdvanceTime: true, now: new Date(2026, 11, 28, 10) });
  book = openManagedBook();
});
afterEach(async () => {
  book.hold();
  await vi.advanceTimersByTimeAsync(15_000);
  vi.useRealTimers();
  expect(board.standing).toBe('');
});

it('rolls a straddle once, and arms it round the broken bound when the new legs are there', () => {
  book.hold(...straddleAt(24_000));
  addRollingRule(straddle, place());
  for (const price of [24_100, 24_101, 24_150]) book.tick(NIFTY, price);
  expect(book.sent).toEqual([
    'roll: exit BUY 65 CE 24000, SELL 65 CE 24050, exit BUY 65 PE 24000, SELL 65 PE 24050',
  ]);
  keep(...straddleAt(24_000, 0), held('CE 24050', -65));
  expect(book.lines()).toEqual([]);
  keep(...straddleAt(24_000, 0), ...straddleAt(24_050));
  expect(book.lines()).toEqual([
    'Your straddle 24050-NIFTY is moved up if the Spot price goes above 24150 and down if the Spot price goes below 24050',
  ]);
});

it('arms a rule only when its own roll is over: a neighbour may still leave the legs at its new strike', async () => {
  book.cache.setQueryData(primaryBrokerKey, book.page.primary);
  let answer = (_: FlowResult) => {};
  book.answer.mockReturnValue(new Promise((settle) => (answer = settle)));
  book.hold(...straddleAt(24_000), ...straddleAt(24_050));
  for (const strike of [24_000, 24_050])
    addRollingRule({ ...straddle, rollingStraddleStrike: `${strike}-NIFTY` }, place());
  book.tick(NIFTY, 24_101);
  expect(book.sent).toHaveLength(2);
  keep(...straddleAt(24_000, 0), ...straddleAt(24_050));
  keep(...straddleAt(24_000, 0), ...straddleAt(24_050, 0));
  keep(...straddleAt(24_000, 0), ...straddleAt(24_050), ...straddleAt(24_100));
  expect(book.lines()).toEqual([]);
  answer('successful');
  await settle();
  expect(book.lines()).toEqual([
    expect.stringContaining('straddle 24050-NIFTY'),
    expect.stringContaining('straddle 24100-NIFTY'),
  ]);
});

/** Fills each order of the rules at once. The returned function sells a lot of each option. */
const fillAll = (legs: Record<string, number> = {}) => {
  const show = () => keep(...Object.entries(legs).map(([option, size]) => held(option, size)));
  const { placeLegs } = book.page;
  book.page.placeLegs = (input) => {
    for (const { tradingSymbol, action, netQuantity } of input.orders ?? []) {
      const option = tradingSymbol.replace('NIFTY 29DEC2026 ', '');
      legs[option] = (legs[option] ?? 0) + Math.abs(netQuantity) * (action === 'BUY' ? 1 : -1);
    }
    return placeLegs(input).finally(show);
  };
  return (...options: string[]) => {
    for (const option of options) legs[option] = -65;
    show();
  };
};

it('comes to rest when two straddles have met at one strike, and names what no rule watches', async () => {
  vi.mocked(enqueueSnackbar).mockClear();
  book.cache.setQueryData(primaryBrokerKey, book.page.primary);
  const sell = fillAll();
  sell('CE 24000', 'PE 24000', 'CE 24050', 'PE 24050', 'PE 23800');
  addRollingRule({ ...straddle, upperBound: '24030', lowerBound: '23970' }, place());
  const wide = { upperBound: '24300', lowerBound: '23700' };
  addRollingRule({ ...straddle, ...wide, rollingStraddleStrike: '24050-NIFTY' }, place());
  addRollingRule({ ...strangle, ...wide, ceRollingStrangleStrike: '24050-NIFTY' }, place());
  for (const price of [24_031, ...Array.from({ length: 10 }, () => 24_091)]) {
    book.tick(NIFTY, price);
    await settle();
  }
  expect(book.sent).toEqual([
    'roll: exit BUY 65 CE 24000, SELL 65 CE 24050, exit BUY 65 PE 24000, SELL 65 PE 24050',
    'roll: exit BUY 130 CE 24050, SELL 130 CE 24100, exit BUY 130 PE 24050, SELL 130 PE 24100',
  ]);
  expect(book.lines()).toEqual([expect.stringContaining('straddle 24100-NIFTY')]);
  const ended = 'a leg was closed or moved, and the rule has ended.';
  expect(enqueueSnackbar).toHaveBeenCalledWith(`Straddle 24050-NIFTY: ${ended}`, {
    variant: 'info',
    brokerId: 'xts',
  });
  expect(board.standing).toBe(
    `xts: Strangle 24050-NIFTY-23800-NIFTY: ${ended} No rule watches NIFTY 29DEC2026 PE 23800 now.`,
  );
});

it('says that a straddle rule has ended when one leg is closed, but not when both are', () => {
  vi.mocked(enqueueSnackbar).mockClear();
  book.cache.setQueryData(primaryBrokerKey, book.page.primary);
  book.hold(...straddleAt(24_000), ...straddleAt(24_050));
  for (const strike of [24_000, 24_050])
    addRollingRule({ ...straddle, rollingStraddleStrike: `${strike}-NIFTY` }, place());
  keep(held('CE 24000', 0), held('PE 24000', -65), ...straddleAt(24_050, 0));
  expect(book.lines()).toEqual([]);
  expect(vi.mocked(enqueueSnackbar).mock.calls.filter(([text]) => String(text).includes('ended'))).toEqual([
    [
      'Straddle 24000-NIFTY: a leg was closed or moved, and the rule has ended.',
      { variant: 'info', brokerId: 'xts' },
    ],
  ]);
});

it.each([strangle, forAll])('names no leg of an ended rule that another one still watches', async (other) => {
  vi.mocked(enqueueSnackbar).mockClear();
  book.cache.setQueryData(primaryBrokerKey, book.page.primary);
  const sell = fillAll();
  sell('CE 24000', 'PE 24000', 'CE 24200', 'PE 23800');
  addRollingRule(straddle, place());
  const wide = { upperBound: '24300', lowerBound: '23700' };
  addRollingRule({ ...strangle, ...wide, ceRollingStrangleStrike: '24000-NIFTY' }, place());
  addRollingRule({ ...other, ...wide }, place());
  book.tick(NIFTY, 24_101);
  await settle();
  expect(enqueueSnackbar).toHaveBeenCalledWith(
    'Strangle 24000-NIFTY-23800-NIFTY: a leg was closed or moved, and the rule has ended.',
    expect.anything(),
  );
});

const inTheWay = (...options: string[]) =>
  `does not roll onto your ${options.map((option) => `NIFTY 29DEC2026 ${option}`).join(', ')}: it would close`;

it.each<[string, RollingRuleRow, hedges: Record<string, number>]>([
  ['a call', straddle, { 'CE 24050': 65 }],
  ['more puts than it has sold', straddle, { 'PE 24050': 130 }],
  ['both', straddle, { 'CE 24050': 65, 'PE 24050': 65 }],
  ['more calls than a strangle has sold', strangle, { 'CE 24250': 130 }],
])('a rule waits while a hedge is in its way, %s, and says so', async (_, row, hedges) => {
  const legs = row === straddle ? straddleAt(24_000) : [held('CE 24200', -65), held('PE 23800', -65)];
  const hedged = [...legs, ...Object.entries(hedges).map(([option, size]) => held(option, size))];
  const move = (price: number) => {
    book.tick(NIFTY, price);
    return vi.advanceTimersByTimeAsync(1000);
  };
  book.hold(...hedged);
  addRollingRule(row, place());
  const stayAway = async () => {
    for (const price of [24_101, 24_102, 24_103, 24_104]) await move(price);
  };
  await stayAway();
  expect([book.sent, book.lines().length]).toEqual([[], 1]);
  expect(board.standing).toContain(inTheWay(...Object.keys(hedges)));
  for (let price = 24_099; price > 24_088; price -= 1) await move(price);
  expect(board.standing).toBe('');
  await stayAway();
  expect(board.standing).toContain(inTheWay(...Object.keys(hedges)));
  book.hold(...legs);
  await move(24_101);
  expect([book.sent.length, board.standing]).toEqual([1, '']);
});

it.each([straddle, forAll])('waits until all of a hedge is gone that he sells in parts', async (row) => {
  addRollingRule(row, place());
  const rolled: boolean[] = [];
  for (const hedge of [130, 65, 0]) {
    book.hold(...straddleAt(24_000, -130), held('CE 24050', hedge));
    book.tick(NIFTY, 24_101);
    if (row === forAll) followRollingRules(book.page);
    await settle();
    rolled.push(book.sent.join().includes('SELL 130 CE 24050'));
  }
  expect(rolled).toEqual([false, false, true]);
});

it('rolls onto a hedge that is smaller than the leg', async () => {
  book.cache.setQueryData(primaryBrokerKey, book.page.primary);
  fillAll({ 'CE 24050': 30 })('CE 24000', 'PE 24000');
  addRollingRule(straddle, place());
  book.tick(NIFTY, 24_101);
  await settle();
  expect([book.lines(), board.standing]).toEqual([[expect.stringContaining('24050-NIFTY')], '']);
});

it('names the legs of an ended rule on the next page as well, until they are closed', async () => {
  book.cache.setQueryData(primaryBrokerKey, book.page.primary);
  goOnNamingLegs(book.cache);
  fillAll()('PE 24000');
  addRollingRule(straddle, place());
  book.tick(NIFTY, 24_101);
  await settle();
  const story = book.cache.getQueryData(positionsStoryKey(1))!;
  dispatchEvent(new Event('pagehide'));
  book.hold();
  await vi.advanceTimersByTimeAsync(2000);
  expect(board.standing).toBe('');

  const cache = createQueryCache();
  goOnNamingLegs(cache);
  await vi.advanceTimersByTimeAsync(20_000);
  cache.setQueryData(positionsStoryKey(1), story);
  await vi.advanceTimersByTimeAsync(1000);
  expect(board.standing).toContain('No rule watches NIFTY 29DEC2026 PE 24050 now.');
  cache.setQueryData(positionsStoryKey(1), { data: [] });
  await vi.advanceTimersByTimeAsync(1000);
  expect(board.standing).toBe('');
  // The trader sells it again himself.
  cache.setQueryData(positionsStoryKey(1), story);
  await vi.advanceTimersByTimeAsync(1000);
  expect(board.standing).toBe('');
});

it('rolls both legs of a strangle in one call, and fires again when it is submitted again', async () => {
  book.hold(held('CE 24200', -65), held('PE 23800', -130), held('PE 24200', 65));
  for (const price of [23_899, 23_898]) {
    addRollingRule(strangle, place());
    book.tick(NIFTY, price);
    await settle();
  }
  const roll = 'roll: exit BUY 65 CE 24200, SELL 65 CE 24150, exit BUY 130 PE 23800, SELL 130 PE 23750';
  expect(book.sent).toEqual([roll, roll]);
});

it.each<[string, string[], number]>([
  ['taken and late in the positions', [], 0],
  ['refused at one strike', ['PE 24050'], 1],
  ['refused altogether', ['CE 24050', 'PE 24050'], 1],
])(
  'a straddle whose new legs are %s has ended or not, and names what no rule watches',
  async (_, refused, count) => {
    vi.mocked(enqueueSnackbar).mockClear();
    book.answer.mockImplementation(async () => {
      for (const option of ['CE 24050', 'PE 24050']) {
        const sales = sideOrdersOf(book.cache, 1, held(option, 0).tradingSymbol, 'SELL');
        sales.add({ quantity: 65 }).answered(option);
        if (refused.includes(option))
          sales.takeOff({ id: option, quantity: 65, unfilled: 65, state: 'rejected' });
      }
      return 'successful';
    });
    book.hold(...straddleAt(24_000));
    addRollingRule(straddle, place());
    book.tick(NIFTY, 24_101);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(getStoredValue(storedStraddleRules(NIFTY))).toHaveLength(1 - count);
    expect(board.standing).toContain(count > 0 ? 'CE 24000, NIFTY 29DEC2026 PE 24000' : '');

    // Another straddle at the new strike belongs to the trader.
    keep(...straddleAt(24_000, 0), ...straddleAt(24_050));
    expect(book.lines()).toHaveLength(1 - count);
  },
);

it.each([
  ['are missing', straddleAt(24_000, 0), 'SELL 65 PE 24000', 0],
  ['are there', straddleAt(24_050), 'SELL 65 PE 24000', 1],
  ['wait at the broker', straddleAt(24_000, 0), 'SELL 65 PE 24050', 1],
  ['are late in the positions', straddleAt(24_000), 'SELL 65 PE 24000', 1],
])('a straddle whose roll a reload has cut off: its new legs %s', async (legs, data, order, left) => {
  vi.mocked(enqueueSnackbar).mockClear();
  book.answer.mockImplementation(() => {
    sideOrdersOf(book.cache, 1, held('CE 24050', 0).tradingSymbol, 'SELL').add({ quantity: 65 });
    return new Promise(() => {});
  });
  book.hold(...straddleAt(24_000));
  addRollingRule(straddle, place());
  book.tick(NIFTY, 24_101);

  const cache = createQueryCache();
  cache.setQueryData(primaryBrokerKey, book.page.primary);
  cache.setQueryData(positionsStoryKey(1), { data });
  const [side, quantity, type, strike] = order.split(' ');
  const tradingSymbol = `NIFTY 29DEC2026 ${type} ${strike}`;
  const units = { quantity: Number(quantity), unfilled: Number(quantity) };
  const open = [{ id: '1', tradingSymbol, side: side as 'SELL', ...units }];
  const lent = { open: () => open, waiting: () => open, readOpen: async () => open, unfilledOf: () => 65 };
  registerOrderBook(cache, 1, {
    ...lent,
    ofToday: () => open,
    sellsAgain: () => true,
    withdraw: async () => {},
  });
  registerBookReader(
    cache,
    1,
    async () => true,
    () => legs.includes('late'),
  );
  endRulesCutOff(cache, [NIFTY]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect([
    getStoredValue(storedStraddleRules(NIFTY))?.length,
    vi.mocked(enqueueSnackbar).mock.calls.filter(([text]) => String(text).includes('the rule has ended'))
      .length,
  ]).toEqual([left, 1 - left]);
});

it('stays armed after a reload until positions and expiry are known', () => {
  addRollingRule(straddle, place());
  const selection = book.cache.getQueryData(navInsDataKey)!;
  book.cache.clear();
  book.cache.setQueryData(navInsDataKey, selection);
  book.tick(NIFTY, 24_101);
  book.hold(...straddleAt(24_000));
  book.cache.setQueryData(navInsDataKey, { ...selection, instrumentExpiry: null });
  book.tick(NIFTY, 24_102);
  expect(book.sent).toEqual([]);
  book.cache.setQueryData(navInsDataKey, selection);
  book.tick(NIFTY, 24_103);
  expect(book.sent).toHaveLength(1);
});

it('ends a rule whose band is left while another contract is selected, and names what no rule watches', () => {
  vi.mocked(enqueueSnackbar).mockClear();
  book.hold(...straddleAt(24_000));
  addRollingRule(straddle, place());
  const selection = book.cache.getQueryData(navInsDataKey)!;
  book.cache.setQueryData(navInsDataKey, { ...selection, instrumentName: 'SENSEX' });
  book.tick(NIFTY, 24_101);
  expect([book.sent, getStoredValue(storedStraddleRules(NIFTY))]).toEqual([[], []]);
  expect(board.standing).toContain('CE 24000, NIFTY 29DEC2026 PE 24000');
});

it('measures a rule by the synthetic future of its own index, whichever is selected', () => {
  book.hold(...straddleAt(24_000));
  addRollingRule({ ...straddle, isSynth: 'Synthetic' }, place());
  const selection = book.cache.getQueryData(navInsDataKey)!;
  book.cache.setQueryData(navInsDataKey, { ...selection, instrumentName: 'SENSEX' });
  book.cache.setQueryData(syntheticFuturesPriceKey, '80500.00');
  const isArmedAt = (syntheticFuturesPrice: number) => {
    book.cache.setQueryData(atmValuesKey, { NIFTY: { syntheticFuturesPrice } });
    book.tick(NIFTY, 24_000 + Math.random());
    return book.lines().length === 1;
  };
  expect([24_099, 24_101].map(isArmedAt)).toEqual([true, false]);
});

it('gives a rule that an earlier version has stored the selected contract, but none of another index', () => {
  addRollingRule(straddle, place());
  const contractAfter = (instrumentName: string) => {
    book.cache.setQueryData(navInsDataKey, (chosen) => ({ ...chosen!, instrumentName }));
    changeBandRules(book.cache, 'Straddle', NIFTY, ([rule]) => [{ ...rule!, contract: undefined }]);
    return readBandRules(book.cache, 'Straddle', NIFTY)[0]?.contract;
  };
  expect(['SENSEX', 'NIFTY'].map(contractAfter)).toEqual([undefined, 'NIFTY 29DEC2026']);
});

it.each([
  ['straddle', straddle, straddleAt(24_000)],
  ['strangle', strangle, [held('CE 24200', -65), held('PE 23800', -65)]],
])('ends a %s rule with its contract: the next one is rolled by no rule of the last', (_, row, legs) => {
  book.hold(...legs);
  addRollingRule(row, place());
  vi.setSystemTime(new Date(2026, 11, 30, 9, 16));
  const next = legs.map((leg) => ({
    ...leg,
    expiry: '05JAN2027',
    tradingSymbol: leg.tradingSymbol.replace('29DEC2026', '05JAN2027'),
  }));
  selectNextContract();
  keep(...legs.map((leg) => ({ ...leg, netQuantity: 0 })), ...next);
  book.tick(NIFTY, 24_101);
  expect([book.sent, book.lines()]).toEqual([[], []]);
  expect(board.standing).toContain(next.map(({ tradingSymbol }) => tradingSymbol).join(', '));
});

it('says that a rule has ended with its contract also where nothing of the next one is sold yet', () => {
  book.hold(...straddleAt(24_000));
  addRollingRule(straddle, place());
  vi.setSystemTime(new Date(2026, 11, 30, 9, 16));
  book.hold();
  book.tick(NIFTY, 24_050);
  expect(board.standing).toBe('Straddle 24000-NIFTY has ended with its contract, NIFTY 29DEC2026.');
  closeSnackbar();
});

it.each([
  ['that has rolled them', () => book.tick(NIFTY, 24_101), 24_050],
  [
    'that he has saved for them',
    () => addRollingRule(rowOf({ ...straddle, upperBound: '24090' }), place()),
    24_000,
  ],
])('keeps a rule for the legs of the next contract %s on the day of the expiry', async (_, act, strike) => {
  const nextLegs = (at: number, size = -65) =>
    ['CE', 'PE'].map((type) => held(`${type} ${at}`, size, '05JAN2027'));
  book.cache.setQueryData(primaryBrokerKey, book.page.primary);
  book.hold(...straddleAt(24_000));
  addRollingRule(straddle, place());
  vi.setSystemTime(new Date(2026, 11, 29, 14));
  const instrumentExpiry = '2027-01-05T14:30:00';
  book.cache.setQueryData(navInsDataKey, (chosen) => ({ ...chosen!, instrumentExpiry }));
  book.hold(...nextLegs(24_000));
  act();
  await settle();
  keep(...nextLegs(strike));
  vi.setSystemTime(new Date(2026, 11, 30, 9, 16));
  book.tick(NIFTY, 24_050);
  expect(book.lines()).toEqual([expect.stringContaining(`${strike}-NIFTY`)]);
});

it.each([
  [
    'a stop loss',
    (id: number) => writeSlTarget(book.cache, 'sl', id, { ...blankSlTarget, value: 120 }),
    (id: number) => writeSlTarget(book.cache, 'sl', id, blankSlTarget),
  ],
  [
    'a level of its underlying',
    (id: number) =>
      writeSpotLevel(book.cache, id, {
        instrumentId: id,
        instrument: 'NIFTY',
        type: 'SL',
        value: '24200',
        qty: '1',
      }),
    (id: number) => writeSpotLevel(book.cache, id, null),
  ],
  [
    'a price rule',
    (id: number) => book.cache.setQueryData(priceCheckRuleKey(id), { target: '120' } as PriceCheckRule),
    (id: number) => book.cache.removeQueries({ queryKey: priceCheckRuleKey(id) }),
  ],
])('names the leg of an ended rule only while it has not %s', async (_, protect, expose) => {
  book.hold(...straddleAt(24_000));
  addRollingRule(straddle, place());
  book.cache.setQueryData(navInsDataKey, (chosen) => ({ ...chosen!, instrumentName: 'SENSEX' }));
  book.tick(NIFTY, 24_101);
  const named = async () => {
    await vi.advanceTimersByTimeAsync(1500);
    return board.standing.split('No rule watches ')[1];
  };
  const both = 'NIFTY 29DEC2026 CE 24000, NIFTY 29DEC2026 PE 24000 now.';
  expect(await named()).toBe(both);
  protect(idOf('CE 24000'));
  expect(await named()).toBe('NIFTY 29DEC2026 PE 24000 now.');
  protect(idOf('PE 24000'));
  expect(await named()).toBeUndefined();
  for (const option of ['CE 24000', 'PE 24000']) expose(idOf(option));
  expect(await named()).toBe(both);
});

it('removes a rule with a closed leg for good, but not for one of another expiry that he looks at', () => {
  addRollingRule(straddle, place());
  selectNextContract();
  keep(...straddleAt(24_000), held('CE 24000', 0, '05JAN2027'));
  expect(book.lines()).toHaveLength(1);
  keep(held('CE 24000', 0), held('PE 24000', -65));
  book.cache.clear();
  expect([book.lines(), getStoredValue(storedStraddleRules(NIFTY))]).toEqual([[], []]);
});

it('rolls once a late list of positions shows the legs again', () => {
  book.hold(...straddleAt(24_000));
  addRollingRule(straddle, place());
  keep();
  book.tick(NIFTY, 24_101);
  keep(...straddleAt(24_000));
  book.tick(NIFTY, 24_101);
  expect(book.sent).toHaveLength(1);
});

it.each([
  [
    'rolls a whole pair, also once its own is closed',
    0,
    -65,
    [
      'roll: exit BUY 65 05JAN2027 CE 24000, SELL 65 05JAN2027 CE 24050, exit BUY 65 05JAN2027 PE 24000, SELL 65 05JAN2027 PE 24050',
    ],
  ],
  ['moves no single leg', -65, 0, []],
])('in the next contract a straddle rule %s', (_, own, nextCall, sent) => {
  book.hold(...straddleAt(24_000));
  addRollingRule(straddle, place());
  selectNextContract();
  const next = [held('CE 24000', nextCall, '05JAN2027'), held('PE 24000', -65, '05JAN2027')];
  keep(...straddleAt(24_000, own), ...next);
  book.tick(NIFTY, 24_101);
  expect(book.sent).toEqual(sent);
});

it.each([
  [
    'neighbours',
    {},
    [held('CE 24000', -65), held('CE 24050', -65)],
    'exit BUY 65 CE 24000, SELL 65 CE 24100',
  ],
  [
    'a larger neighbour',
    {},
    [held('CE 24000', -65), held('CE 24050', -195)],
    'exit BUY 65 CE 24000, exit BUY 130 CE 24050, SELL 195 CE 24100',
  ],
  [
    'a smaller neighbour',
    {},
    [held('CE 24000', -195), held('CE 24050', -65)],
    'exit BUY 195 CE 24000, SELL 130 CE 24050, SELL 65 CE 24100',
  ],
  [
    'a short that lands on a long',
    { transType: 'All' },
    [held('CE 24000', -65), held('CE 24050', 65)],
    'exit BUY 65 CE 24000, exit SELL 65 CE 24050, SELL 65 CE 24050, BUY 65 CE 24100',
  ],
  [
    'the bought puts of every expiry',
    { transType: 'Buy', derivativeType: 'PE', shiftingPoints: 100 },
    [held('CE 24000', 65), held('PE 23900', -65), held('PE 24000', 65, '05JAN2027'), held('PE 23000', 0)],
    'exit SELL 65 05JAN2027 PE 24000, BUY 65 05JAN2027 PE 24100',
  ],
  [
    'nothing that has expired, which stays open on paper',
    {},
    [held('CE 24000', -65), held('CE 24000', -65, '22DEC2026')],
    'exit BUY 65 CE 24000, SELL 65 CE 24050',
  ],
] as const)('rolls up %s', (_, values, rows, orders) => {
  const rule = ruleOf(values);
  expect(decideRolling(rule, 'UP', rows).orders.map(legText).join(', ')).toBe(orders);
});

it('holds only that option back from a hedge, and lets it catch up with the others', async () => {
  const legs: Record<string, number> = { 'CE 24050': 65 };
  fillAll(legs)('CE 23950', 'CE 24000', 'PE 24000');
  addRollingRule(forAll, place());
  const move = async (price: number) => {
    writeQuote(book.cache, NIFTY, price);
    followRollingRules(book.page);
    await vi.advanceTimersByTimeAsync(1000);
    return book.sent.splice(0);
  };
  expect(await move(24_101)).toEqual([
    'roll: exit BUY 65 CE 23950, SELL 65 CE 24000, exit BUY 65 PE 24000, SELL 65 PE 24050',
  ]);
  for (const price of [24_101, 24_102, 24_103]) expect(await move(price)).toEqual([]);
  expect(board.standing).toContain(`Rolling NIFTY All Sell ${inTheWay('CE 24050')}`);
  // The call that was held back is in step again with the one that has joined it. The next move leaves it behind again.
  expect(await move(24_049)).toEqual([
    'roll: exit BUY 65 CE 24000, SELL 65 CE 23950, exit BUY 65 PE 24050, SELL 65 PE 24000',
  ]);
  expect(board.standing).toBe('');
  await move(24_101);
  expect(getStoredValue(storedRollingRules(NIFTY))?.[0]?.waiting).toHaveLength(1);
  legs['CE 24050'] = 0;
  expect(await move(24_101)).toEqual([]);
  keep(...Object.entries(legs).map(([option, size]) => held(option, size)));
  expect(await move(24_101)).toEqual(['roll: exit BUY 65 CE 24000, SELL 65 CE 24050']);
  expect([await move(24_101), board.standing]).toEqual([[], '']);
});

it('tries the refused roll of a rule for all again in a while, from where it stands, and tells of no trade', async () => {
  vi.mocked(enqueueSnackbar).mockClear();
  book.hold(...straddleAt(24_000));
  addRollingRule(forAll, place());
  writeQuote(book.cache, NIFTY, 24_101);
  const pass = async (seconds: number) => {
    for (let second = 0; second < seconds; second += 1) {
      followRollingRules(book.page);
      await vi.advanceTimersByTimeAsync(1000);
    }
    return [book.sent.length, getStoredValue(storedRollingRules(NIFTY))?.[0]?.upperBound];
  };
  const triggers = () =>
    vi.mocked(enqueueSnackbar).mock.calls.filter(([text]) => /Triggered/.test(String(text)));
  book.answer.mockResolvedValue('refused');
  expect([await pass(9), await pass(10), triggers()]).toEqual([[1, 24_100], [2, 24_100], []]);
  book.answer.mockResolvedValue('successful');
  expect([await pass(25), triggers().length]).toEqual([[3, 24_150], 1]);
});

it('rolls what a hedge has held back over it, once the others have gone as far', () => {
  const waiting = [{ tradingSymbol: held('CE 24000', 0).tradingSymbol, quantity: 65, rolls: 1 }];
  const rows = [held('CE 24000', -130), held('CE 24050', 65)];
  const { orders, next } = decideRolling(ruleOf({ waiting }), 'UP', rows);
  expect(orders.map(legText)).toEqual(['exit BUY 65 CE 24000', 'SELL 65 CE 24100']);
  expect(next.waiting).toEqual(waiting);
});

it('lays the bands of "S 1/2" round the ATM strike, and moves them round the broken bound', () => {
  const [calls, puts] = halfIntervalRules(rowOf({}), 'NIFTY', 24_012);
  const bands = [calls!, puts!, movedRule(calls!, 'UP'), movedRule(puts!, 'DOWN')];
  expect(bands.map((rule) => [rule.lowerBound, rule.upperBound, rule.triggerCount])).toEqual([
    [23_950, 24_025, 0],
    [23_975, 24_050, 0],
    [24_000, 24_075, 1],
    [23_925, 24_000, 1],
  ]);
});

it('stores no "S 1/2" rule without a price', () => {
  expect(addRollingRule(rowOf({ selectedRollingOption: '4' }), place())).toBe(false);
  expect(vi.mocked(enqueueSnackbar).mock.lastCall?.[0]).toBe(
    'Current SPOT price not available. Please wait for data.',
  );
  expect(getStoredValue(storedRollingRules(NIFTY))).toBeNull();
});

it('keeps a rolling rule still without positions and while its roll is unanswered', async () => {
  const band = () => getStoredValue(storedRollingRules(NIFTY))?.map(({ upperBound }) => upperBound);
  addRollingRule(forAll, place());
  writeQuote(book.cache, NIFTY, 24_400);
  followRollingRules(book.page);
  expect([band(), book.cache.getQueryData(positionsStoryKey(1))]).toEqual([[24_100], undefined]);

  book.hold(held('CE 24000', -65));
  followRollingRules(book.page);
  followRollingRules(book.page);
  expect([band(), book.sent.length]).toEqual([[24_150], 1]);
  await settle();
  deleteRule(forAll, place());
  followRollingRules(book.page);
  expect([band(), book.sent.length]).toEqual([[], 1]);
});

it.each([
  [
    'Rolling NIFTY All Sell',
    forAll,
    () => getStoredValue(storedRollingRules(NIFTY))?.[0]?.lowerBound === 23_900,
  ],
  ['Strangle 24200-NIFTY-23800-NIFTY', strangle, () => book.lines().length === 1],
])(
  '"%s" rolls nothing while it may open one leg only, says so, and goes on with the ATM strike',
  (rule, row, isArmed) => {
    const moveAtm = (atmPrice: number) => book.cache.setQueryData(atmValuesKey, { NIFTY: { atmPrice } });
    moveAtm(23_900);
    book.cache.setQueryData(userSettingsKey, { max_strike: 4 });
    book.hold(held('CE 24200', -65), held('PE 23800', -65));
    addRollingRule(row, place());
    const move = (price: number) => {
      book.tick(NIFTY, price);
      followRollingRules(book.page);
    };
    move(23_899);
    expect([book.sent, isArmed(), waitsFor(book.cache, rule, 'the strike limit')]).toEqual([[], true, true]);
    moveAtm(23_950);
    move(23_898);
    expect([book.sent.length, waitsFor(book.cache, rule, 'the strike limit')]).toEqual([1, false]);
  },
);

it('keeps a straddle rule whose roll was not sent since the ATM strike had just moved on', async () => {
  const moveAtm = (atmPrice: number) => book.cache.setQueryData(atmValuesKey, { NIFTY: { atmPrice } });
  book.cache.setQueryData(userSettingsKey, { max_strike: 0 });
  moveAtm(24_050);
  book.hold(...straddleAt(24_000));
  addRollingRule(straddle, place());
  book.answer.mockImplementationOnce(async () => {
    moveAtm(24_100);
    return 'refused';
  });
  book.tick(NIFTY, 24_101);
  await vi.advanceTimersByTimeAsync(10_000);
  moveAtm(24_050);
  book.tick(NIFTY, 24_102);
  expect(book.sent).toHaveLength(2);
});

const conflict = (scope: string) =>
  `Cannot add ${scope} rule for NIFTY because a conflicting rule already exists`;

it.each<[Partial<RollingRuleRow>, Partial<RollingRule> | null, string | undefined]>([
  [{ ...straddle, rollingStraddleStrike: '' }, null, 'Please select a strike'],
  [{ ...strangle, peRollingStrangleStrike: '' }, null, 'Please select a put strike'],
  [{ ...straddle, shiftingPoints: '75' }, null, 'Please Select Valid Shifting Point'],
  [{ ...straddle, shiftingPoints: '75', isDisabled: true }, null, undefined],
  [{ ...straddle, upperBound: ' ' }, null, 'Please enter an upper bound'],
  [{ ...straddle, upperBound: '24000' }, null, 'Upper bound should be greater than current spot price'],
  [{ ...straddle, lowerBound: 'x' }, null, 'Lower bound must be a valid number'],
  [
    { ...straddle, isSynth: 'Synthetic', lowerBound: '24100' },
    null,
    'Lower bound must be less than upper bound',
  ],
  [{ ...forAll, nextInterval: '-1' }, null, 'Next Interval cannot be negative'],
  [{ selectedRollingOption: '4' }, {}, 'Rolling rule is already present for NIFTY'],
  [{ selectedRollingOption: '4', isDisabled: true }, {}, undefined],
  [{ ...forAll, derivativeType: 'CE' }, {}, conflict('CE/Sell')],
  [{ ...forAll, transType: 'All' }, { derivativeType: 'PE', transType: 'Buy' }, conflict('All/All')],
  [{ ...forAll, derivativeType: 'CE' }, { derivativeType: 'CE', transType: 'All' }, conflict('CE/Sell')],
  [{ ...forAll, derivativeType: 'CE' }, { derivativeType: 'PE' }, undefined],
  [{ ...forAll, transType: 'Buy' }, {}, undefined],
])('checks row %#', (values, stored, message) => {
  const rollingRules = stored ? [ruleOf(stored)] : [];
  const market = { underlying: 'NIFTY', spot: 24_000, syntheticFuture: undefined, rollingRules };
  expect(validateForm(rowOf(values), market)).toBe(message);
});
