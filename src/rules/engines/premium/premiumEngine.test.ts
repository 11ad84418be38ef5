// @vitest-environment jsdom
import type { QueryClient } from '@tanstack/react-query';
import { closeSnackbar, enqueueSnackbar } from 'notistack';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { FlowResult } from '../../../execution';
import { exitMultiplePositions } from '../../../execution/page';
import { atmValuesKey, writeQuote } from '../../../marketdata';
import {
  type BrokerAccount,
  brokerAccountsKey,
  defaultContractExpirations,
  followClock,
  indexContractExpirationsKey,
  PAPER_ACCOUNT_ID,
  positionsStoryKey,
  primaryBrokerKey,
  type UserSettings,
  userSettingsKey,
} from '../../../model';
import { createQueryCache } from '../../../model/page';
import type { PremiumRule } from '../../records';
import { positionOf } from '../../testing/positions';
import { described, premiumLegOf, premiumRuleOf } from '../../testing/steppingRules';
import type { LegsPage } from '../steps/legsPage';
import { placePremiumRuleNow, runPremiumPass } from './premiumEngine';
import { premiumKinds } from './premiumKinds';

vi.mock('notistack', async (original) => ({
  ...(await original<object>()),
  enqueueSnackbar: vi.fn(() => 'key'),
  closeSnackbar: vi.fn(),
}));
vi.mock('../../../shell/logging/page', () => ({ logInfo: vi.fn() }));
vi.mock('../../../model/instruments/instrumentLookups', () => ({
  getExchangeId: async (symbol: string) => Number(symbol.split(' ')[3]),
}));

const { calendar, churning } = premiumKinds;
const CALL = 'NIFTY 11AUG2026 CE 24500';
const averaged = { isEntryDone: true, lastAvaragePoint: 120, avarageCount: 2 };

let cache: QueryClient;
let page: LegsPage;
let sent: { orders: string; answer: (result: FlowResult) => void }[];

const add = (fields?: Partial<PremiumRule>) => calendar.list.add(cache, premiumRuleOf(fields));
const rules = () => calendar.list.read(cache);
const stored = () => JSON.parse(localStorage.getItem('calendarRules') ?? '[]');
/** What the trader hears of failures, without the notices of steps that have traded. */
const notices = () =>
  vi.mocked(enqueueSnackbar).mock.calls.flatMap(([text]) => (/triggered: /.test(String(text)) ? [] : text));
const passAt = (price: number, atmPrice = 24_500, kind = calendar) => {
  cache.setQueryData(atmValuesKey, { NIFTY: { atmPrice } });
  writeQuote(cache, atmPrice, price);
  return runPremiumPass(page, kind);
};
const answer = async (place: number, result: FlowResult) => {
  sent[place]!.answer(result);
  await new Promise((resolve) => setTimeout(resolve));
};

beforeEach(() => {
  followClock({ time: new Date('2026-08-10T13:00:00').getTime(), at: Date.now(), rate: 1 });
  localStorage.clear();
  vi.clearAllMocks();
  sent = [];
  cache = createQueryCache();
  cache.setQueryData(indexContractExpirationsKey, defaultContractExpirations);
  page = {
    cache,
    brokerKind: 'xts',
    priceLegs: vi.fn(),
    send: ({ orders }) =>
      new Promise((resolve) => sent.push({ orders: described(orders).join(), answer: resolve })),
  };
});

test('a rule ends with the first contract of its legs, by name, and tells which of them it has left open', async () => {
  const [waiting, entered] = [false, true].map((isEntryDone) => ({
    isEntryDone,
    formData: [premiumLegOf(), premiumLegOf({ tradingSymbol: 'NIFTY 04AUG2026 CE 24500' })],
  }));
  add(waiting);
  add(entered);
  await passAt(95);
  expect(rules()).toEqual([]);
  const ended = `Calendar rule ${CALL} has ended with its contract, NIFTY 04AUG2026.`;
  expect(notices()).toEqual([ended, `${ended} It watches ${CALL} no more.`]);
});

test('a premium alone stays in the cache; a leg that has moved is stored, once it has a price', async () => {
  add();
  add({ formData: [premiumLegOf({ strike: 100, tradingSymbol: 'NIFTY 11AUG2026 CE 1' })] });
  await passAt(95);
  expect(rules().map(({ currentPremium }) => currentPremium)).toEqual([95, 90]);
  expect(stored()).toMatchObject([{ currentPremium: 90 }, { formData: [{ instrumentId: 24_500 }] }]);
  expect(page.priceLegs).toHaveBeenCalledWith([
    { tradingSymbol: 'NIFTY 11AUG2026 CE 24600', instrumentId: 24_600 },
  ]);
  await passAt(96, 24_550);
  expect(stored()[0].formData[0]).toMatchObject({
    tradingSymbol: 'NIFTY 11AUG2026 CE 24550',
    instrumentId: 24_550,
  });
});

test.each([
  { leg: 'has moved', stored: { tradingSymbol: 'NIFTY 11AUG2026 CE 24000', instrumentId: 24_000 } },
  { leg: 'was stored without its id', stored: { strikeType: '2' as const, instrumentId: 0 } },
])('a churning leg that $leg is found by its symbol, priced and entered', async ({ stored }) => {
  const formData = [premiumLegOf(stored)];
  churning.list.add(cache, premiumRuleOf({ formData, multiplier: 1, lotSize: 65 }));
  await passAt(105, 24_500, churning);
  expect(page.priceLegs).toHaveBeenCalledWith([{ tradingSymbol: CALL, instrumentId: 24_500 }]);
  expect(sent.map(({ orders }) => orders)).toEqual([`SELL 195 ${CALL}`]);
});

test('without the price of a leg nothing is entered by hand, and a rule that holds it says so until it comes', async () => {
  const time = vi.spyOn(performance, 'now');
  onTestFinished(() => time.mockRestore());
  add({
    formData: [premiumLegOf({ strike: 100, tradingSymbol: 'NIFTY 11AUG2026 CE 24600', instrumentId: 7 })],
  });
  add({ isEntryDone: true });
  placePremiumRuleNow(page, calendar, rules()[0]!);
  for (const [moment, told] of [
    [0, 1],
    [9000, 1],
    [10_000, 2],
    [30_000, 2],
  ] as const) {
    time.mockReturnValue(moment);
    await passAt(95, 24_550);
    expect(notices()).toHaveLength(told);
  }
  expect(notices()[1]).toContain(`${CALL} has no price, its stop loss`);
  expect(sent).toEqual([]);
  await passAt(95);
  expect(closeSnackbar).toHaveBeenCalledExactlyOnceWith('key');
});

test('what the screen does during the look-ups is neither dropped, revived nor entered twice', async () => {
  add({ entryPrice: 101 });
  add({ entryPrice: 102 });
  writeQuote(cache, 24_500, 90);
  const pass = passAt(105, 24_550);
  calendar.list.change(
    cache,
    ({ entryPrice }) => entryPrice === 101,
    () => null,
  );
  placePremiumRuleNow(page, calendar, rules()[0]!);
  add({ entryPrice: 200 });
  await pass;
  expect(sent.map(({ orders }) => orders)).toEqual([`SELL 130 ${CALL}`]);
  expect(stored()).toMatchObject([{ entryPrice: 90, isEntryDone: true }, { entryPrice: 200 }]);
});

test('a refused entry is taken back, and tried again only after the premium was below its price', async () => {
  add({ entryPrice: 500 });
  add();
  await passAt(105);
  calendar.list.change(
    cache,
    () => true,
    (rule) => (rule.isEntryDone ? { ...rule, stopLoss: 140 } : null),
  );
  await answer(0, 'refused');
  expect(stored()).toMatchObject([{ stopLoss: 140 }]);
  expect(stored()[0].isEntryDone).toBeFalsy();
  expect(notices()).toEqual([expect.stringMatching(/^Calendar rule NIFTY.* entry were refused/)]);
  await passAt(106);
  expect(sent).toHaveLength(1);
  await passAt(99);
  await passAt(106);
  await answer(1, 'incomplete');
  expect(rules()).toMatchObject([{ isEntryDone: true }]);
});

test.each<[UserSettings, string]>([
  [{ max_strike: 1 }, '24500 exceeds'],
  [{ max_nifty_qty: 130 }, 'NIFTY 130 Limit reached'],
])('an entry of which %o refuses a leg is not sent at all', async (settings, reason) => {
  cache.setQueryData(userSettingsKey, settings);
  const hedge = positionOf(CALL.replace('24500', '24550'), 130);
  cache.setQueryData(positionsStoryKey(0), { data: [hedge] });
  add({ formData: [premiumLegOf(), premiumLegOf({ strike: 50, orderSide: 'BUY' })] });
  writeQuote(cache, 24_550, 1);
  await passAt(105);
  await new Promise((resolve) => setTimeout(resolve));
  expect(sent).toEqual([]);
  expect(rules()[0]?.isEntryDone).toBeFalsy();
  expect(notices()).toEqual([expect.stringContaining(reason), expect.stringContaining('refused')]);
});

test('an unanswered step holds the next one back, but no stop loss', async () => {
  add();
  for (const price of [105, 125, 60, 151]) await passAt(price);
  expect(sent.map(({ orders }) => orders)).toEqual([`SELL 130 ${CALL}`, `BUY 130 ${CALL}`]);
  await answer(1, 'refused');
  await answer(0, 'refused');
  expect(rules().map(({ isEntryDone }) => isEntryDone)).toEqual([undefined]);
  await vi.waitFor(() => expect(notices()).toContainEqual(expect.stringContaining('stop loss were refused')));
});

test('a stop loss of which nothing could be sent is tried again after a while', async () => {
  add({ isEntryDone: true });
  await passAt(151);
  await answer(0, 'refused');
  await vi.waitFor(() => expect(notices()).toHaveLength(1));
  await passAt(151);
  expect(sent).toHaveLength(1);
  expect(rules()).toMatchObject([{ isEntryDone: true }]);
  await vi.waitFor(async () => {
    await passAt(151);
    expect(sent).toHaveLength(2);
  });
  await answer(1, 'successful');
  await vi.waitFor(() => expect(rules()).toEqual([]));
});

test.each<[FlowResult, FlowResult, Partial<PremiumRule>]>([
  ['refused', 'refused', { ...averaged, formData: [premiumLegOf()] }],
  ['successful', 'refused', { isEntryDone: true, avarageCount: 1, formData: [premiumLegOf()] }],
  ['refused', 'successful', { isEntryDone: false, avarageCount: 0 }],
])(
  'a %s booking and a %s target of one pass, while the ATM strike moves',
  async (booking, target, record) => {
    add(averaged);
    await passAt(60);
    await passAt(61, 24_550);
    await answer(0, booking);
    await answer(1, target);
    await vi.waitFor(() => expect(stored()).toMatchObject([record]));
  },
);

const hold = (netQuantity: number) => {
  cache.setQueryData(primaryBrokerKey, { id: 1 } as BrokerAccount);
  cache.setQueryData(positionsStoryKey(1), { data: [positionOf(CALL, netQuantity)] });
};

test.each([
  { left: -130, isEntryDone: true, refusals: 1 },
  { left: 0, isEntryDone: false, refusals: 0 },
  { left: 0, family: -130, isEntryDone: true, refusals: 1 },
  { left: -130, family: 0, isEntryDone: false, refusals: 0 },
])(
  'a target that finds no order to send while the primary holds $left, or a family that trades alone $family',
  async ({ left, family, isEntryDone, refusals }) => {
    hold(-130);
    if (family !== undefined) {
      cache.setQueryData(userSettingsKey, { disable_primary: 1 });
      const copying = { id: 2, copyTradeStatus: 1, copy_to: 1 } as BrokerAccount;
      cache.setQueryData(brokerAccountsKey, { data: [copying] });
      cache.setQueryData(positionsStoryKey(2), {
        data: [positionOf('NIFTY 11AUG2026 CE 24550', family)],
      });
    }
    add({ isEntryDone: true });
    await passAt(60);
    hold(left);
    await answer(0, 'refused');
    await vi.waitFor(() => expect(rules()).toMatchObject([{ isEntryDone }]));
    expect(notices()).toHaveLength(refusals);
  },
);

test('a stop loss on paper ends its rule where the trader has closed the leg himself', async () => {
  const primaryBroker = { id: PAPER_ACCOUNT_ID, brokerName: 'xts' } as BrokerAccount;
  cache.setQueryData(userSettingsKey, { isPaperMode: 1 });
  cache.setQueryData(primaryBrokerKey, primaryBroker);
  cache.setQueryData(positionsStoryKey(PAPER_ACCOUNT_ID), { data: [positionOf(CALL, 0)] });
  page.send = ({ orders: legs, exitId }) =>
    exitMultiplePositions({ cache, legs, exitId, primaryBroker, setTimestamp: () => {} });
  add({ isEntryDone: true });
  await passAt(151);
  await vi.waitFor(() => expect(rules()).toEqual([]));
});

test.each([
  { held: -260, settings: {}, warnings: 0 },
  { held: -195, settings: {}, warnings: 1 },
  { held: 260, settings: {}, warnings: 1 },
  { held: 0, settings: { disable_primary: 1 }, warnings: 0 },
])('closing 260 sold units of $held gives $warnings warnings', async ({ held, settings, warnings }) => {
  cache.setQueryData(userSettingsKey, settings);
  hold(held);
  add(averaged);
  await passAt(60);
  expect(sent.map(({ orders }) => orders)).toEqual([`BUY 65 ${CALL}`, `BUY 195 ${CALL}`]);
  expect(notices()).toEqual(
    Array(warnings).fill(expect.stringContaining(`${CALL}. Please check the positions.`)),
  );
});
