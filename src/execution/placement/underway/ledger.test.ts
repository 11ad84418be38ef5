// @vitest-environment jsdom
import { QueryClient } from '@tanstack/react-query';
import { beforeEach, expect, it, vi } from 'vitest';
import { ledgerPart } from '../../../model/storage/storedKey';
import { sideOrdersOf } from './accountOrders';
import { keepLedger, noteChange, noteExit, openLedger } from './ledger';
import { takeUpOrders } from './ordersOfLastPage';

beforeEach(() => {
  // One test lets hours pass within a day. Begun at the real time, it could run past midnight.
  vi.useFakeTimers({ now: new Date('2026-08-17T10:00') });
  localStorage.clear();
});

/** A page that takes up these parts. Answers what the last one has left of them. */
const openPage = (parts: Record<string, unknown>) => {
  const cache = new QueryClient();
  return {
    cache,
    left: Object.keys(parts).map((name) => openLedger(cache, ledgerPart(name), () => parts[name])),
  };
};
const leave = () => dispatchEvent(new Event('pagehide'));

it('hands on what a page has begun, and what it has not taken up itself', () => {
  openPage({ orders: [1], exits: ['a'] });
  leave();
  openPage({ orders: [2] });
  leave();
  expect(openPage({ orders: [], exits: [] }).left).toEqual([[2], ['a']]);
});

it.each([
  ['after a crash', () => vi.advanceTimersByTime(1), [1]],
  ['a moment too early', () => {}, undefined],
  ['after its user has signed out', () => keepLedger(() => localStorage.clear()), [1]],
  ['on the next day', () => vi.advanceTimersByTime(86_400_000), undefined],
])('%s', (_, end, left) => {
  const { cache } = openPage({ orders: [1] });
  noteChange(cache);
  end();
  expect(openPage({ orders: [] }).left).toEqual([left]);
});

it('writes what follows in the next moments once, but an exit as soon as it has left', () => {
  const orders = [1];
  const cache = new QueryClient();
  openLedger(cache, ledgerPart('orders'), () => orders);
  const written = () => Object.values({ ...localStorage }).join();
  for (const order of [2, 3, 4]) {
    noteChange(cache);
    vi.advanceTimersByTime(10);
    orders.push(order);
  }
  expect(written()).toContain('[1]');
  vi.advanceTimersByTime(50);
  expect(written()).toContain('[1,2,3,4]');
  noteChange(cache);
  noteExit(cache);
  orders.push(5);
  vi.advanceTimersByTime(1);
  expect(written()).toContain('[1,2,3,4,5]');
});

it('hands on which order waits at the trader’s own price, however long it does', () => {
  const ordersOfNextPage = () => {
    const cache = new QueryClient();
    takeUpOrders(cache);
    return sideOrdersOf(cache, 1, 'NIFTY 18AUG2026 CE 24500', 'BUY');
  };
  ordersOfNextPage().add({ quantity: 65, isAtOwnPrice: true, ownPrice: 80 }).answered('7');
  for (const _ of ['the first reload', 'the second one']) {
    vi.advanceTimersByTime(3_600_000);
    leave();
    const report = { id: '7', quantity: 65, unfilled: 65, limitPrice: 80 };
    expect(ordersOfNextPage().day.ownPriceOf(report)).toBe(80);
  }
});
