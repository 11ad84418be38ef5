// @vitest-environment jsdom
import { act, cleanup, fireEvent, screen } from '@testing-library/react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { storedOrderQuantity, type UserSettings, userSettingsKey } from '../../model';
import {
  clearAllLocalStorageData,
  getStoredValue,
  keepHedgeFlag,
  setLocalStorageData,
} from '../../model/page';
import { RenderRulesCard } from '../../rulescreens/page';
import { wasLeftEmpty } from '../../trading/page';
import { openPage } from '../testing/openPage';
import { DashboardSettingsBar } from './DashboardSettingsBar';

const feed = vi.hoisted(() => ({ isConnected: true, sendMessage: vi.fn() }));
vi.mock('../../marketdata/serverFeed/WebSocketProvider', () => ({
  WebSocketProvider: ({ children }: { children: React.ReactNode }) => children,
  useWebSocketContext: () => feed,
}));
vi.mock('../../model/history/noticeHistory', () => ({ saveErrorNotification: vi.fn() }));
vi.mock('../../model/instruments/instrumentFiles', () => {
  const contract = { expiry: '2035-08-14T14:30:00', LotSize: 65, FreezeQty: 1801 };
  return { getInstrumentData: async () => ({ indexContractExpirations: { NIFTY: [contract] } }) };
});

beforeEach(() => {
  vi.useFakeTimers();
  feed.sendMessage.mockReset();
});
afterEach(() => {
  cleanup();
  clearAllLocalStorageData();
  vi.useRealTimers();
});

const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const open = (settings: UserSettings = {}, time?: string) =>
  openPage(<DashboardSettingsBar />, { settings, time });

it('the chosen tabs are open again after a reload', async () => {
  const tabs = ['Custom', 'Price Rules'];
  const areOpen = () => tabs.map((name) => screen.getByRole('tab', { name, selected: true }));
  const panels = [<DashboardSettingsBar key="bar" />, <RenderRulesCard key="rules" />];
  await openPage(panels);
  for (const name of tabs) fireEvent.click(screen.getByRole('tab', { name }));
  areOpen();
  cleanup();
  await openPage(panels);
  areOpen();
});

it('hedges that are switched off stay off over a reload, until "Default Hedge" changes', async () => {
  const hedges = () => screen.getByLabelText<HTMLInputElement>('Hedges');
  const reload = async (is_hedge: number) => {
    cleanup();
    return open({ is_hedge });
  };
  await open({ is_hedge: 1 });
  fireEvent.click(hedges());
  const { cache } = await reload(1);
  expect(hedges().checked).toBe(false);
  for (const is_hedge of [0, 1]) {
    cache.setQueryData(userSettingsKey, { is_hedge });
    await pass(1);
  }
  await reload(1);
  expect(hedges().checked).toBe(true);
  // A sign-in does the same where it finds no default.
  keepHedgeFlag(false, { is_hedge: 0 });
  await reload(1);
  expect(hedges().checked).toBe(true);
});

describe('the quantity', () => {
  const field = () => screen.getByLabelText<HTMLInputElement>('Quantity');
  const type = (...texts: string[]) => {
    fireEvent.focus(field());
    for (const text of texts) fireEvent.change(field(), { target: { value: text } });
  };

  it('above the maximum is refused, and said once', async () => {
    const { stores } = await open({ max_quantity: 1000 });
    type('1', '12', '120', '1200', '1201');
    expect(field().value).toBe('120');
    await pass(99);
    expect(screen.queryByText(/Max Quantity/)).toBeNull();
    await pass(1);
    expect(screen.getAllByText('Quantity should be lower than Max Quantity 1000')).toHaveLength(1);
    await pass(200);
    expect(stores.orders.orderQuantity).toBe(120);
  });

  it.each([
    ['down to whole lots', {}, 975],
    ['up to whole lots, but not above the maximum', { quantity_mode: 1 }, 975],
    ['to none while the maximum is below one lot', { max_quantity: 50 }, 0],
  ])('is rounded %s', async (_, settings: UserSettings, quantity) => {
    setLocalStorageData(storedOrderQuantity, 1000);
    const { stores } = await open({ max_quantity: 1000, ...settings });
    await pass(3100);
    type('40');
    type(String(Math.min(1000, Number(settings.max_quantity ?? 1000))));
    fireEvent.blur(field());
    await pass(1500);
    expect(stores.orders.orderQuantity).toBe(quantity);
    expect(getStoredValue(storedOrderQuantity)).toBe(quantity);
    expect(field().value).toBe(quantity ? String(quantity) : '');
  });

  it('keeps to a maximum that is saved later', async () => {
    setLocalStorageData(storedOrderQuantity, 650);
    const { cache, stores } = await open();
    for (const [max_quantity, quantity] of [
      [200, 195],
      [3, 0],
      [null, 65],
    ] as const) {
      cache.setQueryData(userSettingsKey, { max_quantity });
      await pass(1);
      expect(stores.orders.orderQuantity).toBe(quantity);
    }
  });

  it('is whole lots whenever the field is left', async () => {
    const { stores } = await open();
    for (const since of [0, 2000]) {
      type('170');
      await pass(since);
      fireEvent.blur(field());
      expect(stores.orders.orderQuantity).toBe(130);
    }
  });

  it('that was deleted is not replaced by the last one in the press that leaves the field', async () => {
    await open();
    type('130', '');
    fireEvent.blur(field());
    expect(wasLeftEmpty()).toBe(true);
    fireEvent.pointerDown(document.body);
    expect(wasLeftEmpty()).toBe(false);
  });

  it('counts as soon as the field is left, and comes back when there is none', async () => {
    const { stores } = await open();
    type('130');
    expect(stores.orders.orderQuantity).toBe(65);
    fireEvent.blur(field());
    expect(stores.orders.orderQuantity).toBe(130);
    for (const text of ['', '0']) {
      type(text);
      fireEvent.blur(field());
      expect(field().value).toBe('130');
    }
  });
});

it('shows the order defaults that the strategy uses', async () => {
  const { stores } = await open();
  const shown = () =>
    ['Hedges', 'Hedge Distance', 'Quantity', 'Range'].filter((label) => screen.queryByLabelText(label));
  const all = shown();
  expect(all).toHaveLength(4);
  const byTab = {
    Strangle: all,
    'Auto-Entry': all.slice(0, 2),
    Custom: ['Quantity'],
    Pair: [],
    Churning: [],
  };
  for (const [name, controls] of Object.entries(byTab)) {
    fireEvent.click(screen.getByRole('tab', { name }));
    expect(shown()).toEqual(controls);
  }
  expect(stores.instruments.strategyGroup).toBe('churning');
});

describe('the server feed', () => {
  it.each([
    ['14:00:00', false, 0],
    ['15:14:59', false, 0],
    ['15:15:00', false, 1],
    ['15:35:59', false, 1],
    ['15:36:00', false, 0],
    ['14:00:00', true, 1],
  ])('is asked at %s, with the open interest shown: %s, %i times', async (time, oiFlag, times) => {
    const { stores } = await open({ user_id: 5 }, time);
    act(() => stores.orders.setOiFlag(oiFlag));
    expect(feed.sendMessage).toHaveBeenCalledTimes(times);
    if (times) expect(feed.sendMessage).toHaveBeenCalledWith({ user_id: 5, instrument: 'NIFTY' });
  });

  it('is asked when the closing session begins', async () => {
    await open({}, '14:00:00');
    await pass(75 * 60_000 - 1);
    expect(feed.sendMessage).not.toHaveBeenCalled();
    await pass(1);
    expect(feed.sendMessage).toHaveBeenCalledTimes(1);
  });
});
