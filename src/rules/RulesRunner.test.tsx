// @vitest-environment jsdom
import { act, render } from '@testing-library/react';
import { useEffect } from 'react';
import { expect, test, vi } from 'vitest';
import { RulesRunner } from './RulesRunner';

let running = 0;
let starts = 0;
vi.mock('./stopOrders/stopOrderHooks', () => ({
  useBrokerSlVerify: () =>
    useEffect(() => {
      running += 1;
      starts += 1;
      return () => {
        running -= 1;
      };
    }, []),
}));

test('the rules run once, however many header bars there are, and stop with the last', () => {
  const bars = (...names: string[]) => names.map((name) => <RulesRunner key={name} />);
  const page = render(bars('top bar'));
  expect([running, starts]).toEqual([1, 1]);
  page.rerender(bars('top bar', 'drawer'));
  expect([running, starts]).toEqual([1, 1]);
  page.rerender(bars('drawer'));
  expect([running, starts]).toEqual([1, 2]);
  page.rerender(bars('top bar', 'drawer'));
  expect([running, starts]).toEqual([1, 2]);
  act(() => page.unmount());
  expect(running).toBe(0);
});
