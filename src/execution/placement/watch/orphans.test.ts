import { QueryClient } from '@tanstack/react-query';
import { closeSnackbar, enqueueSnackbar } from 'notistack';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type PositionsStoryRow, positionsStoryKey } from '../../../model';
import { accountOf, CALL, emptyBook } from '../../testing/market';
import { type ListedOrder, registerOrderBook, sideOrdersOf } from '../underway/accountOrders';
import { watchOrphans } from './orphans';

vi.mock('notistack', () => ({ closeSnackbar: vi.fn(), enqueueSnackbar: vi.fn() }));

const account = accountOf(1);
let endBook: () => void;
let cache: QueryClient;
/** The orders that wait at the broker, as the page knows them; nothing before it has read them. */
let book: ListedOrder[] | undefined;
let filled: ListedOrder[] = [];
const readOpen = vi.fn(async (): Promise<ListedOrder[] | undefined> => book);

beforeEach(() => {
  vi.useFakeTimers();
  vi.mocked(enqueueSnackbar).mockClear();
  readOpen.mockReset().mockImplementation(async () => book);
  cache = new QueryClient();
  const unfilledOf = (id: string) => book?.find((each) => each.id === id)?.unfilled;
  filled = [];
  const lent = { waiting: () => book, ofToday: () => [...(book ?? []), ...filled], readOpen, unfilledOf };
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

/** What the notices name, in the order in which they came. */
const told = () =>
  vi.mocked(enqueueSnackbar).mock.calls.flatMap(([text]) => {
    const [, named] = String(text).match(`(BUY \\d+) ${CALL} still waits at the broker`) ?? [];
    return named ?? [];
  });

it('names what his order has opened that fills as something else closes the position', async () => {
  book = [order('1')];
  hold(-65);
  hold(0);
  await vi.advanceTimersByTimeAsync(10);
  book = [];
  filled = [order('1', { unfilled: 0 })];
  hold(65);
  await vi.advanceTimersByTimeAsync(3000);
  const text = `${CALL} may still be open`;
  expect(enqueueSnackbar).toHaveBeenCalledWith(expect.stringContaining(text), expect.anything());
  hold(0);
  await vi.advanceTimersByTimeAsync(5000);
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
  { what: 'an order for more than is still held', left: order('1', { unfilled: 130 }), kept: 65 },
  { what: 'an order for no more than that', left: order('1'), kept: 65, isNone: true },
])('after a position has closed: $what', async ({ left, endsAfter, isNone, reopens, isSilent, kept = 0 }) => {
  book = [left];
  if (isSilent) readOpen.mockResolvedValue(undefined);
  hold(-65 - kept);
  hold(-kept);
  book.push(order('2'));
  if (reopens) hold(-65);
  if (endsAfter) setTimeout(() => book?.shift(), endsAfter);
  await vi.advanceTimersByTimeAsync(14_000);
  expect(told()).toEqual(!endsAfter && !isNone && !reopens ? [`BUY ${left.unfilled}`] : []);
  expect(readOpen.mock.calls.length).toBe(told().length);
  book = [];
  await vi.advanceTimersByTimeAsync(2000);
});

/** The trader places a limit order, whose answer names it or does not. */
const buyAtLimit = (id: string) => {
  const placed = sideOrdersOf(cache, account.id, CALL, 'BUY').add({
    ...{ quantity: 65, isAtOwnPrice: true, ownPrice: 80 },
  });
  placed.leaves();
  placed.answered(id);
};
const listed = (id: string) => order(id, { isOwn: true });

it.each([
  { what: 'is told late', id: '1', happens: () => setTimeout(() => book?.push(listed('1')), 1000) },
  {
    what: 'is never told',
    id: '1',
    happens: () => readOpen.mockImplementationOnce(async () => (book = [listed('1')])),
  },
  {
    what: 'has no name',
    id: '',
    happens: () => readOpen.mockImplementationOnce(async () => (book = [listed('1')])),
  },
])('names within seconds his own limit order that $what', async ({ id, happens }) => {
  book = [];
  hold(-65);
  buyAtLimit(id);
  await vi.advanceTimersByTimeAsync(100);
  hold(0);
  happens();
  await vi.advanceTimersByTimeAsync(3000);
  expect(told()).toEqual(['BUY 65']);
  book = [];
  await vi.advanceTimersByTimeAsync(12_000);
});

it('tells how much is left to close of what his stop loss and his target are both for', async () => {
  book = [order('1', { isStop: true, unfilled: 130 }), order('2', { unfilled: 130 })];
  hold(-130);
  hold(-65);
  await vi.advanceTimersByTimeAsync(5000);
  const text = `BUY 130 ${CALL} still waits at the broker, but only 65 are left to close. Make it smaller`;
  expect(enqueueSnackbar).toHaveBeenCalledWith(expect.stringContaining(text), expect.anything());
  book = [order('1', { isStop: true }), order('2')];
  vi.mocked(closeSnackbar).mockClear();
  await vi.advanceTimersByTimeAsync(2000);
  expect(closeSnackbar).toHaveBeenCalled();
});

it('names what the last page has left, and not what he orders before the book is read', async () => {
  book = undefined;
  hold(-65);
  hold(0);
  await vi.advanceTimersByTimeAsync(5000);
  buyAtLimit('2');
  book = [listed('1'), listed('2')];
  await vi.advanceTimersByTimeAsync(14_000);
  expect(told()).toEqual(['BUY 65']);
  book = [];
  await vi.advanceTimersByTimeAsync(2000);
});

it('asks no broker for an order that he has given since', async () => {
  book = [];
  hold(-65);
  hold(0);
  await vi.advanceTimersByTimeAsync(100);
  buyAtLimit('1');
  await vi.advanceTimersByTimeAsync(14_000);
  expect([told(), readOpen.mock.calls]).toEqual([[], []]);
});

it.each([
  { what: 'the account is switched off', happens: () => endBook(), stays: true },
  { what: 'the other side is opened', happens: () => hold(65), stays: true },
  { what: 'it may close again', happens: () => hold(-65), stays: false },
  { what: 'it has gone', happens: () => book?.pop(), stays: false },
  {
    what: 'it has gone unheard',
    happens: () => readOpen.mockImplementation(async () => (book = [])),
    stays: false,
  },
])('the notice of it stays or goes as $what', async ({ happens, stays }) => {
  book = [order('1')];
  hold(-65);
  hold(0);
  await vi.advanceTimersByTimeAsync(5000);
  vi.mocked(closeSnackbar).mockClear();
  happens();
  await vi.advanceTimersByTimeAsync(16_000);
  expect(vi.mocked(closeSnackbar).mock.calls).toHaveLength(stays ? 0 : 1);
  hold(-65);
  await vi.advanceTimersByTimeAsync(2000);
});
