import { QueryClient } from '@tanstack/react-query';
import { closeSnackbar, enqueueSnackbar } from 'notistack';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type PositionsStoryRow, positionsStoryKey } from '../../../model';
import { accountOf, CALL, emptyBook, ticketOf } from '../../testing/market';
import {
  readAccountBooks,
  registerBookReader,
  registerOrderBook,
  sideOrdersOf,
} from '../underway/accountOrders';
import { settleOrders } from '../underway/ordersOnTheirWay';
import { watchExit } from './watchExit';

vi.mock('notistack', () => ({ closeSnackbar: vi.fn(), enqueueSnackbar: vi.fn() }));

const account = accountOf(1);
const read = vi.fn(async () => true);
let cache: QueryClient;

beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2026-12-28T15:20:00') });
  vi.mocked(enqueueSnackbar).mockClear();
  vi.mocked(closeSnackbar).mockClear();
  read.mockClear();
  cache = new QueryClient();
  registerBookReader(cache, account.id, read);
});

/** What the account has sold and bought of the option today. */
const show = (sold: number, bought: number) => {
  const row = {
    tradingSymbol: CALL,
    netQuantity: bought - sold,
    closedBuyQuantity: bought,
    closedSellQuantity: sold,
  } as PositionsStoryRow;
  cache.setQueryData(positionsStoryKey(account.id), { data: [row] });
  settleOrders(cache, account.id);
};

afterEach(async () => {
  // What is named as open stays so until it is closed.
  registerBookReader(cache, account.id, read);
  show(0, 0);
  await vi.advanceTimersByTimeAsync(6000);
  vi.useRealTimers();
});

const order = (quantity: number, isExit: boolean) =>
  sideOrdersOf(cache, account.id, CALL, 'BUY').add({ quantity, isExit }).answered('1');

/** An exit that buys 65 back, and is to leave 65 of 130. */
const exitHalf = () => {
  show(130, 0);
  order(65, true);
  const exit = { account, tradingSymbol: CALL, aim: 'rest' as const, isInDoubt: false };
  void watchExit(ticketOf({ queryClient: cache }), exit);
};

const told = () => vi.mocked(enqueueSnackbar).mock.calls.map(([text]) => String(text));
const OPEN = `user1: ${CALL} may still be open. Check the order book`;
const TURNED = `user1 : ${CALL} has been turned round by an exit. Please check the order book.`;

it('names an exit that turns round what was to keep a rest, also if that is soon made up for', async () => {
  exitHalf();
  show(130, 130);
  await vi.advanceTimersByTimeAsync(300);
  show(130, 195);
  await vi.advanceTimersByTimeAsync(1000);
  show(260, 195);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(told()).toEqual([TURNED]);
});

it.each([
  ['the broker has not answered an exit', true, `has not carried out the exit of ${CALL} yet`],
  ['an exit waits in its lane', false, `the exit of ${CALL} waits for its turn`],
])('says that %s, for as long as its position is open', async (_, hasLeft, trouble) => {
  show(130, 0);
  const sent = sideOrdersOf(cache, account.id, CALL, 'BUY').add({ quantity: 130, isExit: true });
  if (hasLeft) sent.leaves();
  const exit = { account, tradingSymbol: CALL, aim: 'flat' as const, isInDoubt: false };
  void watchExit(ticketOf({ queryClient: cache }), exit);
  await vi.advanceTimersByTimeAsync(5000);
  expect(told()).toEqual([]);
  await vi.advanceTimersByTimeAsync(2000);
  expect(told()).toEqual([expect.stringContaining(trouble)]);
  expect(closeSnackbar).not.toHaveBeenCalled();
  show(130, 130);
  await vi.advanceTimersByTimeAsync(1000);
  expect(closeSnackbar).toHaveBeenCalledOnce();
});

it('says of what is left open whether the market is closed', async () => {
  show(130, 0);
  const exit = { account, tradingSymbol: CALL, aim: 'flat' as const, isInDoubt: false };
  void watchExit(ticketOf({ queryClient: cache }), exit);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(told()).toEqual([OPEN]);
  await vi.advanceTimersByTimeAsync(600_000);
  expect(told()).toEqual([OPEN, OPEN.replace(CALL, `the market is closed, and ${CALL}`)]);
});

it('names it also if that is made up for before the broker has told of his positions', async () => {
  exitHalf();
  show(130, 195);
  read.mockImplementationOnce(async () => {
    await new Promise((later) => setTimeout(later, 4000));
    return true;
  });
  await vi.advanceTimersByTimeAsync(2000);
  sideOrdersOf(cache, account.id, CALL, 'SELL').add({ quantity: 65 }).answered('2');
  show(195, 195);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(told()).toEqual([TURNED]);
});

it.each([
  { what: 'nothing else happens', buys: 0, bought: 65 },
  { what: 'more is bought on purpose', buys: 195, bought: 260 },
])('says and reads nothing after a sound exit when $what', async ({ buys, bought }) => {
  exitHalf();
  await vi.advanceTimersByTimeAsync(300);
  if (buys > 0) order(buys, false);
  show(130, bought);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(told()).toEqual([]);
  expect(read).not.toHaveBeenCalled();
});

it.each([
  {
    stands: 'open',
    sold: 130,
    bought: 65,
    wanted: [OPEN],
  },
  { stands: 'on the other side', sold: 0, bought: 65, wanted: [] },
])('judges an account that has had no story by its first one: $stands', async ({ sold, bought, wanted }) => {
  read.mockImplementationOnce(async () => {
    show(sold, bought);
    return true;
  });
  const exit = { account, tradingSymbol: CALL, aim: 'flat' as const, isInDoubt: true };
  void watchExit(ticketOf({ queryClient: cache }), exit);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(told()).toEqual(wanted);
});

it('names a position that the story has lacked until the end, where its entry was on its way', async () => {
  show(0, 0);
  sideOrdersOf(cache, account.id, CALL, 'SELL').add({ quantity: 130 }).answered('1');
  read.mockImplementationOnce(async () => false);
  read.mockImplementationOnce(async () => {
    show(130, 0);
    return true;
  });
  await vi.advanceTimersByTimeAsync(3000);
  const exit = { account, tradingSymbol: CALL, aim: 'flat' as const, isInDoubt: false };
  void watchExit(ticketOf({ queryClient: cache }), exit);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(told()).toEqual([OPEN]);
});

it('says nothing of a closed position where the broker is a while behind with his books', async () => {
  show(130, 0);
  order(130, true);
  const exit = { account, tradingSymbol: CALL, aim: 'flat' as const, isInDoubt: true };
  void watchExit(ticketOf({ queryClient: cache }), exit);
  show(130, 130);
  const upToDateAt = performance.now() + 7000;
  registerBookReader(cache, account.id, read, () => performance.now() < upToDateAt);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(told()).toEqual([]);
});

it('takes back that a position may be open once the books can be read again, and show it closed', async () => {
  show(130, 0);
  order(130, true);
  const exit = { account, tradingSymbol: CALL, aim: 'flat' as const, isInDoubt: true };
  void watchExit(ticketOf({ queryClient: cache }), exit);
  show(130, 130);
  registerBookReader(cache, account.id, async () => false);
  await vi.advanceTimersByTimeAsync(30_000);
  expect([told().length, vi.mocked(closeSnackbar).mock.calls.length]).toEqual([1, 0]);
  registerBookReader(cache, account.id, read);
  await vi.advanceTimersByTimeAsync(6000);
  expect(closeSnackbar).toHaveBeenCalledOnce();
});

/** A sale of 130 that the page's order book has open. */
const listSale = (id: string) => {
  const open = [{ id, tradingSymbol: CALL, side: 'SELL' as const, quantity: 130, unfilled: 130 }];
  const readOpen = async () => open;
  const withdraw = async () => {};
  registerOrderBook(cache, account.id, {
    ...emptyBook,
    open: () => open,
    waiting: () => open,
    readOpen,
    unfilledOf: () => 130,
    withdraw,
  });
};
const exitAll = () => {
  const exit = { account, tradingSymbol: CALL, aim: 'flat' as const, isInDoubt: false };
  void watchExit(ticketOf({ queryClient: cache }), exit);
};
const sell = (id: string) =>
  sideOrdersOf(cache, account.id, CALL, 'SELL').add({ quantity: 130 }).answered(id);

it.each([
  { what: 'has waited there for long', id: '7', sold: 130 },
  { what: 'passes for filled, as an older one has filled', id: '1', sold: 260 },
])('names what an entry has opened that is open at the broker and $what', async ({ id, sold }) => {
  show(130, 0);
  if (id === '1') sell(id);
  show(sold, 0);
  listSale(id);
  registerBookReader(cache, account.id, async () => {
    show(sold + 130, sold);
    return true;
  });
  order(sold, true);
  exitAll();
  show(sold, sold);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(told()).toEqual([OPEN]);
});

it('names what an entry has opened of whose fill only the order book had heard', async () => {
  show(130, 0);
  sell('7');
  await vi.advanceTimersByTimeAsync(5000);
  order(130, true);
  exitAll();
  show(130, 130);
  registerBookReader(cache, account.id, async () => {
    show(260, 130);
    return true;
  });
  await vi.advanceTimersByTimeAsync(20_000);
  expect(told()).toEqual([OPEN]);
});

it('does not take a new position for the fill of an entry that still waits', async () => {
  show(130, 0);
  listSale('7');
  order(130, true);
  exitAll();
  show(130, 130);
  await vi.advanceTimersByTimeAsync(2000);
  sell('8');
  show(260, 130);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(told()).toEqual([]);
});

it('does not call an account turned round where only a reading that has begun earlier says so', async () => {
  exitHalf();
  await readAccountBooks(cache, account.id);
  show(130, 195);
  read.mockImplementationOnce(async () => {
    show(130, 65);
    return true;
  });
  await vi.advanceTimersByTimeAsync(20_000);
  expect(told()).toEqual([]);
});

it('withdraws an exit that is still open when somebody else has closed all', async () => {
  let open = [{ id: '1', tradingSymbol: CALL, side: 'BUY' as const, quantity: 65, unfilled: 65 }];
  const withdraw = vi.fn(async () => {
    open = [];
  });
  registerOrderBook(cache, account.id, {
    ...emptyBook,
    open: () => open,
    waiting: () => open,
    readOpen: async () => open,
    unfilledOf: () => 65,
    withdraw,
  });
  exitHalf();
  show(130, 130);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(withdraw).toHaveBeenCalledExactlyOnceWith('1');
  expect(told()).toEqual([]);
});

it('does not name what is sold after an exit that the order book still lists as open when it has filled', async () => {
  let unfilled = 130;
  const listed = { id: '1', tradingSymbol: CALL, side: 'BUY' as const, quantity: 130, unfilled };
  const open = () => (unfilled > 0 ? [listed] : []);
  const withdraw = vi.fn(async () => {
    unfilled = 0;
  });
  const readOpen = async () => open();
  const unfilledOf = () => unfilled;
  registerOrderBook(cache, account.id, { ...emptyBook, open, waiting: open, readOpen, unfilledOf, withdraw });
  show(130, 0);
  order(130, true);
  const exit = { account, tradingSymbol: CALL, aim: 'flat' as const, isInDoubt: true };
  void watchExit(ticketOf({ queryClient: cache }), exit);
  show(130, 130);
  sell('8');
  show(195, 130);
  await vi.advanceTimersByTimeAsync(20_000);
  expect([told(), withdraw.mock.calls.length]).toEqual([[], 1]);
});
