// @vitest-environment jsdom

import { act, fireEvent, screen } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { openPage } from '../../dashboard/testing/openPage';
import { positionsStoryKey } from '../../model';
import { clearAllLocalStorageData, setLocalStorageData } from '../../model/page';
import { slTargetKey } from '../../orderupdates';
import { isExitTriggredKey } from '../../rules';
import { positionOf } from '../../rules/testing/positions';
import { storedCustomQtyValue, storedExitPercentage } from '../storedKeys';
import { MatchPositions } from './MatchPositions';
import { type ActionFilter, SelectPercentage } from './SelectPercentage';

const flows = vi.hoisted(() => ({
  ...{ exitAll: vi.fn(), addAll: vi.fn(), exit: vi.fn(), add: vi.fn() },
  match: vi.fn(),
}));
vi.mock('../../execution/page', async (original) => ({
  ...(await original<typeof import('../../execution/page')>()),
  useExitAllPositions: () => ({ mutateAsync: flows.exitAll }),
  useAddAllPositions: () => ({ mutate: flows.addAll }),
  useMatchPositions: () => ({ mutate: flows.match }),
  useExitAddSelectedPosition: () => ({ exit: { mutate: flows.exit }, add: { mutate: flows.add } }),
}));
vi.mock('../../model/history/noticeHistory', () => ({ saveErrorNotification: vi.fn() }));
vi.mock('../../model/instruments/instrumentFiles', () => ({
  getInstrumentData: async () => ({ indexContractExpirations: {} }),
}));

const CALL = 'NIFTY 18AUG2026 CE 24500';
const PUT = 'SENSEX 20AUG2026 PE 80000';

let page: Awaited<ReturnType<typeof openPage>>;
const open = async (
  selectedPositions: string[] = [],
  actionFilter: ActionFilter = 'ALL',
  bar = <SelectPercentage selectedPositions={selectedPositions} actionFilter={actionFilter} />,
) => {
  const settings = { exit_all_cooldown: 30, max_quantity: 65 };
  page = await openPage(bar, { settings, accounts: [{ id: 1, role: 'primary' }] });
  const data = [positionOf(CALL, -130), positionOf(PUT, -20), positionOf('NIFTY 18AUG2026 PE 24400', 0)];
  page.cache.setQueryData(positionsStoryKey(1), { data });
  page.cache.setQueryData(slTargetKey('sl', 80_000), { data: { value: 120 } });
};
const stopLoss = () => page.cache.getQueryData(slTargetKey('sl', 80_000))?.data.value;
const press = (name: RegExp) => fireEvent.click(screen.getByRole('button', { name }));

/** Ends the exit that is under way. */
let answer: (result: string) => void;

beforeEach(() => {
  vi.useFakeTimers();
  const exit = () =>
    new Promise<string>((resolve) => {
      answer = resolve;
    });
  flows.exitAll.mockImplementation(exit);
});
afterEach(() => {
  page.close();
  clearAllLocalStorageData();
  vi.clearAllMocks();
  vi.useRealTimers();
});

it('an exit of everything raises the flag, once', async () => {
  await open();
  press(/^Exit/);
  press(/^Exit/);
  expect(flows.exitAll.mock.calls).toMatchObject([[{ exitQty: 1, isPercentage: true, actionFilter: 'ALL' }]]);
  expect([page.cache.getQueryData(isExitTriggredKey), stopLoss()]).toEqual([true, 120]);
  act(() => vi.advanceTimersByTime(29_999));
  press(/^Add/);
  expect(flows.addAll).not.toHaveBeenCalled();
  act(() => vi.advanceTimersByTime(1));
  expect(page.cache.getQueryData(isExitTriggredKey)).toBe(false);
});

it.each([
  { open: -20, isFlagUp: false, level: 120 },
  { open: 0, isFlagUp: true, level: null },
])('an exit of everything that leaves $open ends the stop losses, or may be repeated', async (left) => {
  await open();
  press(/^Exit/);
  const data = [positionOf(CALL, 0), positionOf(PUT, left.open)];
  act(() => void page.cache.setQueryData(positionsStoryKey(1), { data }));
  answer('incomplete');
  await act(() => vi.advanceTimersByTimeAsync(1000));
  expect([page.cache.getQueryData(isExitTriggredKey), stopLoss()]).toEqual([left.isFlagUp, left.level]);
});

it('what the filters keep open keeps its stop loss', async () => {
  await open();
  act(() => page.stores.orders.setInstrumentFilters({ SENSEX: false }));
  press(/^Exit/);
  expect([flows.exitAll.mock.calls.length, stopLoss()]).toEqual([1, 120]);
});

it('ticked rows go alone, of the chosen type, and end no rule', async () => {
  await open([CALL, PUT], 'PE');
  press(/^Exit/);
  press(/^Add/);
  const expected = [[{ tradingSymbols: [PUT], isPercentage: true, isFilterPositions: true }]];
  expect(flows.exit.mock.calls).toMatchObject(expected);
  expect(flows.add.mock.calls).toMatchObject(expected);
  expect([page.cache.getQueryData(isExitTriggredKey), stopLoss()]).toEqual([undefined, 120]);
});

let untick: () => void;
const TickedRow = () => {
  const [ticked, setTicked] = useState([CALL]);
  untick = () => setTicked([]);
  return <SelectPercentage selectedPositions={ticked} actionFilter="ALL" />;
};

it('does not exit everything when the ticked row has just gone', async () => {
  await open([], 'ALL', <TickedRow />);
  press(/^Exit/);
  act(() => vi.advanceTimersByTime(900));
  act(() => untick());
  act(() => vi.advanceTimersByTime(900));
  press(/^Exit/);
  expect([flows.exit.mock.calls.length, flows.exitAll.mock.calls.length]).toEqual([1, 0]);
  act(() => vi.advanceTimersByTime(100));
  press(/^Exit/);
  expect(flows.exitAll).toHaveBeenCalledTimes(1);
});

it('says when no ticked row is of the chosen type, and takes the next press', async () => {
  await open([CALL], 'PE');
  press(/^Exit/);
  screen.getByText('No PE positions selected.');
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Exit Selected' }).disabled).toBe(false);
  expect(flows.exit).not.toHaveBeenCalled();
});

it('begins with what was chosen last', async () => {
  setLocalStorageData(storedExitPercentage, 'custom');
  setLocalStorageData(storedCustomQtyValue, '75');
  await open();
  press(/^Exit/);
  expect(flows.exitAll.mock.calls).toMatchObject([[{ exitQty: 75, isPercentage: false }]]);
  expect(page.cache.getQueryData(isExitTriggredKey)).toBeUndefined();
});

it('exits more of each position than he may add to it', async () => {
  setLocalStorageData(storedExitPercentage, 'custom');
  await open();
  fireEvent.change(screen.getByPlaceholderText('Custom'), { target: { value: '130' } });
  press(/^Add/);
  act(() => vi.advanceTimersByTime(0));
  screen.getByText('Quantity should be lower than Max Quantity 65');
  expect(flows.addAll).not.toHaveBeenCalled();
  press(/^Exit/);
  expect(flows.exitAll.mock.calls).toMatchObject([[{ exitQty: 130, isPercentage: false }]]);
});

it('matches nothing to a quantity that he may not order, and none to a tenth of it', async () => {
  await open([], 'ALL', <MatchPositions selectedPositions={[]} />);
  const field = screen.getByPlaceholderText<HTMLInputElement>('Qty');
  for (const digit of '130') fireEvent.change(field, { target: { value: field.value + digit } });
  press(/^Match/);
  act(() => vi.advanceTimersByTime(0));
  screen.getByText('Quantity should be lower than Max Quantity 65');
  expect(flows.match).not.toHaveBeenCalled();
});
