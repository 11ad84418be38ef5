import { QueryClient } from '@tanstack/react-query';
import { closeSnackbar, enqueueSnackbar } from 'notistack';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type PositionsStoryRow, positionsStoryKey } from '../../../model';
import { accountOf, CALL, emptyBook } from '../../testing/market';
import { type ListedOrder, registerOrderBook } from '../underway/accountOrders';
import { watchOrphans } from './orphans';

vi.mock('notistack', () => ({ closeSnackbar: vi.fn(), enqueueSnackbar: vi.fn() }));

const account = accountOf(1);
let endBook: () => void;
let cache: QueryClient;
let book: ListedOrder[];
let answer: ListedOrder[] | undefined;

beforeEach(() => {
  vi.useFakeTimers();
  vi.mocked(enqueueSnackbar).mockClear();
  cache = new QueryClient();
  const waiting = () => book;
  const lent = { open: () => [], waiting, readOpen: async () => answer, unfilledOf: () => 65 };
  endBook = registerOrderBook(cache, account.id, { ...emptyBook, ...lent });
});
afterEach(() => vi.useRealTimers());

const hold = (netQuantity: number) => {
  const row = { tradingSymbol: CALL, netQuantity } as PositionsStoryRow;
  cache.setQueryData(positionsStoryKey(account.id), { data: [row] });
  watchOrphans(cache, account);
};
const order = (id: string, terms: Partial<ListedOrder> = {}): ListedOrder => ({
  ...{ id, tradingSymbol: CALL, side: 'BUY', quantity: 65, unfilled: 65 },
  ...terms,
});

it.each([
  { what: 'an order of his own', left: order('1') },
  { what: 'an order, and the broker does not answer', left: order('1'), isSilent: true },
  { what: 'a stop order of his own', left: order('1', { isStop: true }) },
  { what: 'one of the program that the broker keeps', left: order('1', { isOwn: true }) },
  { what: 'one of the program that is taken back', left: order('1', { isOwn: true }), endsAfter: 5000 },
  { what: 'the exit whose fill is told late', left: order('1'), endsAfter: 1000 },
  { what: 'an order that would have opened more', left: order('1', { side: 'SELL' }), isNone: true },
  { what: 'an order, but the position is opened anew', left: order('1'), reopens: true },
])('after a position has closed: $what', async ({ left, endsAfter, isNone, reopens, isSilent }) => {
  book = [left];
  answer = isSilent ? undefined : [];
  hold(-65);
  hold(0);
  book.push(order('2'));
  if (reopens) hold(-65);
  if (endsAfter) setTimeout(() => book.shift(), endsAfter);
  await vi.advanceTimersByTimeAsync(20_000);
  const named = `BUY 65 ${CALL} still waits at the broker and may open a position`;
  const told = () => vi.mocked(enqueueSnackbar).mock.calls.filter(([text]) => String(text).includes(named));
  expect(told()).toHaveLength(!endsAfter && !isNone && !reopens ? 1 : 0);
  book.length = 0;
  await vi.advanceTimersByTimeAsync(2000);
});

it.each([
  { what: 'the account is switched off', happens: () => endBook(), stays: true },
  { what: 'the other side is opened', happens: () => hold(65), stays: true },
  { what: 'it may close again', happens: () => hold(-65), stays: false },
  { what: 'it has gone', happens: () => book.pop(), stays: false },
])('the notice of it stays or goes as $what', async ({ happens, stays }) => {
  book = [order('1')];
  hold(-65);
  hold(0);
  await vi.advanceTimersByTimeAsync(5000);
  vi.mocked(closeSnackbar).mockClear();
  happens();
  await vi.advanceTimersByTimeAsync(5000);
  expect(vi.mocked(closeSnackbar).mock.calls).toHaveLength(stays ? 0 : 1);
  hold(-65);
  await vi.advanceTimersByTimeAsync(2000);
});
