// @vitest-environment jsdom
import { expect, it, vi } from 'vitest';
import { sideOrdersOf } from '../execution/underway';
import { primaryBrokerKey } from '../model';
import { hasClosedBook } from './closedBook';
import { held, openManagedBook } from './testing/managedBook';

it('an exit of everything is over when the primary is flat, though a family broker is silent', async () => {
  vi.useFakeTimers();
  const { cache, page, hold } = openManagedBook();
  cache.setQueryData(primaryBrokerKey, page.primary);
  const [row] = hold(held('CE 24000', 130));
  const exits = sideOrdersOf(cache, 1, row!.tradingSymbol, 'SELL');
  exits.add({ quantity: 130, isExit: true }).answered('1');
  const told = vi.fn();
  void hasClosedBook(cache, new Promise(() => {})).then(told);
  await vi.advanceTimersByTimeAsync(1000);
  expect(told).not.toHaveBeenCalled();
  hold(held('CE 24000', 0));
  await vi.advanceTimersByTimeAsync(1000);
  expect(told).toHaveBeenCalledWith(true);
  vi.useRealTimers();
});
