// @vitest-environment jsdom
import { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import {
  type BrokerAccount,
  brokerAccountsKey,
  indexContractExpirationsKey,
  PAPER_ACCOUNT_ID,
  type PositionsStoryRow,
  positionsStoryKey,
  primaryBrokerKey,
  userSettingsKey,
} from '../../model';
import { noteDebts } from '../placement/owed/noteDebts';
import { sendPaperOrder } from '../placement/send/paperOrder';
import { sideOrdersOf } from '../placement/underway/accountOrders';
import { accountOf, CALL, marketOf, ticketOf } from '../testing/market';
import { exitByLevel, takeUpExits } from './actingLevels';
import { exitMultiplePositions } from './exitMultiplePositions';

vi.mock('notistack', () => ({ closeSnackbar: vi.fn(), enqueueSnackbar: vi.fn() }));
vi.mock('../../shell/logging/page', () => ({ logInfo: vi.fn(), logError: vi.fn() }));
vi.mock('./exitMultiplePositions', () => ({ exitMultiplePositions: vi.fn(async () => 'refused') }));

const primary: BrokerAccount = { ...accountOf(1), role: 'primary' };
const member: BrokerAccount = { ...accountOf(2), copyTradeStatus: 1, multiplier: 1 };
const SOLD = 130;
const LOT = 13;
const sent = vi.mocked(exitMultiplePositions);
let cache: QueryClient;

const openPage = ({ settings = {}, isStanding = true } = {}) => {
  cache = new QueryClient();
  cache.setQueryData(userSettingsKey, settings);
  cache.setQueryData(primaryBrokerKey, primary);
  cache.setQueryData(indexContractExpirationsKey, marketOf({ lotSize: LOT }).contracts);
  cache.setQueryData(brokerAccountsKey, { data: [primary, member] });
  for (const { id } of [primary, member]) show(id, 0);
  takeUpExits(cache, () => ({ ...level, isWanted: () => isStanding }));
};

/** Shows that an account has bought back so many of 130 sold units. */
const show = (accountId: number, bought: number) => {
  const row = {
    tradingSymbol: CALL,
    netQuantity: bought - SOLD,
    closedBuyQuantity: bought,
    closedSellQuantity: SOLD,
  };
  cache.setQueryData(positionsStoryKey(accountId), { data: [row as PositionsStoryRow] });
};

beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2026-08-10T10:00:00') });
  localStorage.clear();
  sent.mockClear();
  openPage();
});
afterEach(async () => {
  for (const { id } of [primary, member]) show(id, SOLD);
  await vi.advanceTimersByTimeAsync(1000);
  vi.useRealTimers();
});

/** An exit of so many units that leaves no trace at any broker. */
const exit = (quantity: number, exitId?: string) => {
  const ticket = ticketOf({ queryClient: cache, orderSide: 'BUY', isExit: true, exitId });
  const share = { tradingSymbol: CALL, quantity, isCopied: false };
  noteDebts(ticket, [
    { ...share, account: primary, isPrimary: true },
    { ...share, account: member, isPrimary: false },
  ]);
  return Promise.resolve('refused');
};

/** The copy of an exit that the primary has made outside the program. It leaves no trace at any broker either. */
const copy = (quantity: number) => {
  const kind = { isThirdPartyOrder: true, isOutside: true, orderQuantity: quantity };
  const ticket = ticketOf({ queryClient: cache, orderSide: 'BUY', isExit: true, ...kind });
  const share = { tradingSymbol: CALL, quantity, isCopied: false, isPrimary: false };
  noteDebts(ticket, [{ ...share, account: member }]);
};

const level = { isWanted: vi.fn(() => true), isReached: vi.fn(() => true), settle: vi.fn() };
const terms = { name: 'SL', level: { at: 'test' } };
const stop = (quantity = SOLD) => exitByLevel(cache, terms, level, (exitId) => exit(quantity, exitId));

/** "1:130" for a buy of 130 that this page has sent account 1 again. */
const repeats = () =>
  sent.mock.calls.flatMap(([{ legs, cache: page }]) =>
    (page === cache ? legs : []).map((leg) => `${leg.positionBroker?.id}:${leg.netQuantity}`),
  );

it('sends a refused exit again at each account alone, ever later, until it is paid', async () => {
  void stop();
  await vi.advanceTimersByTimeAsync(3000);
  expect(repeats()).toEqual(['1:130', '2:130']);
  show(2, SOLD);
  await vi.advanceTimersByTimeAsync(14_000);
  expect(repeats().slice(2)).toEqual(['1:130', '1:130']);
  const [isPaid] = level.settle.mock.lastCall!;
  show(1, SOLD);
  await vi.advanceTimersByTimeAsync(1000);
  expect(await isPaid).toBe(true);
});

it('sends it again soon where each try closes a part', async () => {
  void stop();
  show(2, SOLD);
  for (const bought of [0, 26, 52, 78, 104]) {
    show(1, bought);
    await vi.advanceTimersByTimeAsync(2500);
  }
  expect(repeats()).toEqual(['1:130', '1:104', '1:78', '1:52', '1:26']);
});

it('counts what is closed meanwhile, by whomever', async () => {
  void stop(65);
  show(1, 65);
  await vi.advanceTimersByTimeAsync(3000);
  expect(repeats()).toEqual(['2:65']);
});

it.each([
  { what: 'the trader has taken the level away', change: () => level.isWanted.mockReturnValue(false) },
  { what: 'the price of a target has gone back', change: () => level.isReached.mockReturnValue(false) },
])('sends nothing once $what', async ({ change }) => {
  void stop();
  change();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(repeats()).toEqual([]);
  level.isWanted.mockReturnValue(true);
  level.isReached.mockReturnValue(true);
});

it('closes with a rule what that has booked in vain, but not for a target that is missed by now', async () => {
  const part = 2 * LOT;
  let isReached = true;
  const target = { ...level, isReached: () => isReached };
  void exitByLevel(cache, { name: 'Target' }, target, (exitId) => exit(part, exitId));
  for (const name of ['the profit', 'the stop loss'])
    void exitByLevel(cache, { name, rule: '7' }, level, (exitId) => exit(part, exitId));
  isReached = false;
  await vi.advanceTimersByTimeAsync(3000);
  expect(repeats()).toEqual([`1:${2 * part}`, `2:${2 * part}`]);
});

it('waits on paper for the account service, though the order passes for executed', async () => {
  cache.setQueryData(primaryBrokerKey, { ...primary, id: PAPER_ACCOUNT_ID });
  show(PAPER_ACCOUNT_ID, 0);
  let refuse = () => {};
  void exitByLevel(cache, terms, level, async (exitId) => {
    const ticket = ticketOf({ queryClient: cache, isExit: true, exitId });
    const share = { tradingSymbol: CALL, quantity: SOLD, isCopied: false, isPrimary: true };
    noteDebts(ticket, [{ ...share, account: { ...primary, id: PAPER_ACCOUNT_ID } }]);
    show(PAPER_ACCOUNT_ID, SOLD);
    return sendPaperOrder(new Promise<void>((_, reject) => (refuse = reject)), {
      tradingSymbol: CALL,
      orderSide: 'BUY',
    });
  }).catch(() => show(PAPER_ACCOUNT_ID, 0));
  await vi.advanceTimersByTimeAsync(3000);
  refuse();
  await vi.advanceTimersByTimeAsync(3000);
  expect(repeats()).toEqual([`${PAPER_ACCOUNT_ID}:${SOLD}`]);
  show(PAPER_ACCOUNT_ID, SOLD);
});

it('repeats an exit by hand at the family alone, once the primary has closed', async () => {
  void exit(SOLD);
  show(1, SOLD);
  await vi.advanceTimersByTimeAsync(3000);
  expect(repeats()).toEqual(['2:130']);
});

it('names an exit by hand that the primary has refused, and leaves the family to itself', async () => {
  void exit(SOLD);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(repeats()).toEqual([]);
});

it.each([
  { where: 'in the program', again: exit },
  { where: 'at his broker', again: copy },
])('adds what he closes $where to an exit that is on its way at the primary', async ({ again }) => {
  void exit(LOT);
  sideOrdersOf(cache, primary.id, CALL, 'BUY').add({ quantity: LOT, isExit: true });
  await vi.advanceTimersByTimeAsync(1000);
  void again(LOT);
  show(1, 2 * LOT);
  await vi.advanceTimersByTimeAsync(3000);
  expect(repeats()).toEqual([`2:${2 * LOT}`]);
});

it.each([
  { when: 'at once', later: 0, settings: {}, isStanding: true, wanted: ['1:65', '2:65'] },
  { when: 'the next morning', later: 86_400_000, settings: {}, isStanding: true, wanted: ['1:65', '2:65'] },
  {
    when: 'on positions that count otherwise',
    later: 0,
    settings: { isNetWise: 0 },
    isStanding: true,
    wanted: ['1:65', '2:65'],
  },
  { when: 'after a sign-out, which ends the level', later: 0, settings: {}, isStanding: false, wanted: [] },
])('the next page goes on with what is owed: $when', async ({ later, settings, isStanding, wanted }) => {
  void stop(65);
  await vi.advanceTimersByTimeAsync(1000);
  dispatchEvent(new Event('pagehide'));
  sent.mockClear();
  vi.setSystemTime(Date.now() + later);
  openPage({ settings, isStanding });
  await vi.advanceTimersByTimeAsync(3000);
  expect(repeats()).toEqual(wanted);
});
