import { QueryClient } from '@tanstack/react-query';
import { afterEach, expect, it, vi } from 'vitest';
import { type PositionsStoryRow, positionsStoryKey } from '../../../model';
import { accountOf, CALL, emptyBook } from '../../testing/market';
import { awaitOpenEntry, withdrawResting } from '../watch/occasions';
import { readAccountBooks, registerBookReader, registerOrderBook, sideOrdersOf } from './accountOrders';
import { quantityResting, settleOrders } from './ordersOnTheirWay';

afterEach(() => vi.useRealTimers());

const resting = { account: accountOf(1), tradingSymbol: CALL };

it('judges no exit by positions that were asked for before the open orders', async () => {
  vi.useFakeTimers();
  const cache = new QueryClient();
  const asked: string[] = [];
  const ask = (book: string) => asked.push(book);
  registerBookReader(cache, 1, async () => ask('positions') > 0);
  registerOrderBook(cache, 1, {
    ...emptyBook,
    open: () => [],
    waiting: () => [],
    readOpen: async () => (ask('orders') > 0 ? [] : undefined),
    unfilledOf: () => undefined,
    withdraw: async () => {},
  });
  cache.setQueryData(positionsStoryKey(1), { data: [] });
  sideOrdersOf(cache, 1, CALL, 'BUY').add({ quantity: 65, isExit: true }).answered('1');
  await vi.advanceTimersByTimeAsync(3500);
  await readAccountBooks(cache, 1);
  await vi.advanceTimersByTimeAsync(600);
  expect(asked).toEqual(['positions', 'orders', 'positions']);
});

it('shares no reading of the positions with one from before a sleep', async () => {
  vi.useFakeTimers();
  const cache = new QueryClient();
  const reader = vi.fn(async () => true);
  registerBookReader(cache, 1, reader);
  for (const slept of [0, 0, 600_000]) {
    vi.setSystemTime(Date.now() + slept);
    await readAccountBooks(cache, 1);
  }
  expect(reader).toHaveBeenCalledTimes(2);
});

it('knows of an exit that rests, though the first answer with the order book was garbled', async () => {
  vi.useFakeTimers();
  const cache = new QueryClient();
  const open = [{ id: '1', side: 'BUY', tradingSymbol: CALL, quantity: 195, unfilled: 130 }] as const;
  registerBookReader(cache, 1, async () => true);
  registerOrderBook(cache, 1, {
    ...emptyBook,
    open: () => [...open],
    unfilledOf: () => 130,
    readOpen: async () => undefined,
  });
  cache.setQueryData(positionsStoryKey(1), { data: [] });
  const exits = sideOrdersOf(cache, 1, CALL, 'BUY');
  exits.add({ quantity: 195, isExit: true }).answered('1');
  await vi.advanceTimersByTimeAsync(5000);
  expect([exits.inFlight(), exits.resting()]).toEqual([0, 130]);
});

it('counts no exit that the order book lists as cancelled, but one that it lacks', () => {
  const cache = new QueryClient();
  registerOrderBook(cache, 1, {
    ...emptyBook,
    open: () => [],
    waiting: () => [],
    readOpen: async () => [],
    unfilledOf: (id) => (id === 'cancelled' ? 650 : undefined),
    withdraw: async () => {},
  });
  const exits = sideOrdersOf(cache, 1, CALL, 'BUY');
  exits.addResting({ id: 'cancelled', quantity: 650, unfilled: 650 });
  exits.addResting({ id: 'missing', quantity: 65, unfilled: 65 });
  expect(quantityResting(cache, 1, CALL, 'BUY')).toBe(65);
  exits.takeOff({ id: 'missing', quantity: 65, unfilled: 65, state: 'cancelled' });
  expect(quantityResting(cache, 1, CALL, 'BUY')).toBe(0);
});

it('begins each day anew, though nobody has told of the end of yesterday’s orders', () => {
  vi.useFakeTimers({ now: new Date('2026-08-10T15:00:00') });
  const cache = new QueryClient();
  cache.setQueryData(positionsStoryKey(1), { data: [] });
  sideOrdersOf(cache, 1, CALL, 'BUY').addResting({ id: '1', quantity: 65, unfilled: 65 });
  sideOrdersOf(cache, 1, CALL, 'BUY').add({ quantity: 65, isExit: true }).drop();
  const standing = () => {
    settleOrders(cache, 1);
    const { goal } = sideOrdersOf(cache, 1, CALL, 'BUY');
    return [quantityResting(cache, 1, CALL, 'BUY'), goal.missing > 0];
  };
  expect(standing()).toEqual([65, true]);
  vi.setSystemTime(new Date('2026-08-11T09:00:00'));
  expect(standing()).toEqual([0, false]);
});

it.each([
  { position: 'stands as it did', listed: [-130], isMissed: true },
  { position: 'is listed from nine on', listed: [undefined, -130], isMissed: true },
  { position: 'is another one', listed: [-260], isMissed: false },
  { position: 'is closed, and opened anew', listed: [0, -130], isMissed: false },
])('what an exit has missed is missed the next day if the position $position', ({ listed, isMissed }) => {
  vi.useFakeTimers({ now: new Date('2026-08-10T15:00:00') });
  const cache = new QueryClient();
  const tellStory = (netQuantity: number | undefined, closedBuyQuantity: number) => {
    const row = { tradingSymbol: CALL, netQuantity, closedBuyQuantity } as PositionsStoryRow;
    cache.setQueryData(positionsStoryKey(1), { data: netQuantity === undefined ? [] : [row] });
    settleOrders(cache, 1);
  };
  tellStory(-130, 65);
  sideOrdersOf(cache, 1, CALL, 'BUY').goal.miss(65);
  vi.setSystemTime(new Date('2026-08-11T08:00:00'));
  for (const netQuantity of listed) tellStory(netQuantity, 0);
  expect(sideOrdersOf(cache, 1, CALL, 'BUY').goal.missing).toBe(isMissed ? 65 : 0);
});

it('gives up a broker who never answers, so that no exit waits for him', async () => {
  vi.useFakeTimers();
  const cache = new QueryClient();
  const never = () => new Promise<never>(() => {});
  registerBookReader(cache, 1, never);
  registerOrderBook(cache, 1, {
    ...emptyBook,
    open: () => [],
    waiting: () => [],
    readOpen: never,
    unfilledOf: () => undefined,
    withdraw: async () => {},
  });
  const exits = sideOrdersOf(cache, 1, CALL, 'BUY');
  exits.addResting({ id: '1', quantity: 65, unfilled: 65 });
  const answers = Promise.all([readAccountBooks(cache, 1), withdrawResting(cache, resting, exits)]);
  await vi.advanceTimersByTimeAsync(11_000);
  expect(await answers).toEqual([false, false]);
});

it.each([
  [CALL, 3000],
  ['another option', 0],
])(
  'after a withdrawal an exit waits until the positions show the trades of its own option: %s',
  async (late, wait) => {
    vi.useFakeTimers();
    const cache = new QueryClient();
    const begunAt = performance.now();
    const lacks = (option: string) => option === late && performance.now() < begunAt + 3000;
    registerBookReader(cache, 1, async () => true, lacks);
    registerOrderBook(cache, 1, {
      ...emptyBook,
      open: () => [],
      waiting: () => [],
      readOpen: async () => [],
      unfilledOf: () => 65,
      withdraw: async () => {},
    });
    const exits = sideOrdersOf(cache, 1, CALL, 'BUY');
    exits.addResting({ id: '1', quantity: 65, unfilled: 65 });
    const answer = withdrawResting(cache, resting, exits).then((isOver) => [
      isOver,
      performance.now() - begunAt,
    ]);
    await vi.advanceTimersByTimeAsync(5000);
    expect(await answer).toEqual([true, wait]);
  },
);

it('an exit waits for the positions that its entry has opened, also where they come a while later', async () => {
  vi.useFakeTimers();
  const cache = new QueryClient();
  const begunAt = performance.now();
  registerBookReader(
    cache,
    1,
    async () => true,
    () => performance.now() < begunAt + 1500,
  );
  const part = { ...resting, quantity: 65 };
  const answer = awaitOpenEntry(cache, part, 'SELL', { since: begunAt, until: begunAt + 10_000 });
  await vi.advanceTimersByTimeAsync(2000);
  expect(await Promise.race([answer, 'waits'])).toBe(true);
});
