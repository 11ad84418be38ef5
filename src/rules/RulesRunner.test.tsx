// @vitest-environment jsdom
import { act } from '@testing-library/react';
import { useEffect, useState } from 'react';
import { expect, test, vi } from 'vitest';
import { openPage } from '../dashboard/testing/openPage';
import { RulesRunner } from './RulesRunner';

// jsdom has no database for the history.
vi.mock('../model/page', async (original) => ({
  ...(await original<object>()),
  loadIndexMetricsHistory: async () => [],
}));

vi.mock('../model/instruments/instrumentFiles', () => ({ getInstrumentData: () => new Promise(() => {}) }));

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

let setNames: (names: string[]) => void;
const Bars = () => {
  const [names, set] = useState(['top bar']);
  setNames = set;
  return names.map((name) => <RulesRunner key={name} />);
};

test('the rules run once, however many header bars there are, and stop with the last', async () => {
  const show = (...names: string[]) => act(() => setNames(names));
  const page = await openPage(<Bars />);
  expect([running, starts]).toEqual([1, 1]);
  show('top bar', 'drawer');
  expect([running, starts]).toEqual([1, 1]);
  show('drawer');
  expect([running, starts]).toEqual([1, 2]);
  show('top bar', 'drawer');
  expect([running, starts]).toEqual([1, 2]);
  act(() => page.close());
  expect(running).toBe(0);
});
