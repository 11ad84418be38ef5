// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { renderHook } from '@testing-library/react';
import { closeSnackbar, enqueueSnackbar } from 'notistack';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { accountSlTargetKey } from '../../execution';
import { registerBookReader } from '../../execution/reports';
import { ohlcKey, writeQuote } from '../../marketdata';
import { beginCatchUp } from '../../marketdata/line/priceLine';
import { onRenewal } from '../../marketdata/line/renewal';
import { notePriceMove } from '../../marketdata/priceMoves';
import {
  applyDeploymentSettings,
  type BrokerAccount,
  brokerAccountsKey,
  type DeploymentSettings,
  followClock,
  indexContractExpirationsKey,
  type PositionsStoryRow,
  positionsStoryKey,
  userSettingsKey,
} from '../../model';
import { scheduledExits } from '../armed/countArmed';
import { atmSlTargetKey } from '../keys';
import { useSilenceWatch } from './useSilenceWatch';

vi.mock('notistack', async (original) => ({
  ...(await original<object>()),
  enqueueSnackbar: vi.fn(() => 1),
  closeSnackbar: vi.fn(),
}));

applyDeploymentSettings({ model: { storeHashKey: 'test' } } as DeploymentSettings);
afterEach(() => {
  followClock();
  vi.useRealTimers();
});

test.each([
  { what: 'a position is open', seconds: [15, 30, 60, 120, 240, 480, 720] },
  { what: 'nothing is held', netQuantity: 0, seconds: [] },
  { what: 'the market has closed', time: '2026-08-10T15:30:00', seconds: [] },
  { what: 'the clock stands', rate: 0, seconds: [] },
])('without prices while $what the lines are opened anew after $seconds seconds', (silence) => {
  const { netQuantity = -65, time = '2026-08-10T10:00:00', rate = 1, seconds } = silence;
  vi.useFakeTimers();
  followClock({ time: new Date(time).getTime(), at: Date.now(), rate });
  const cache = new QueryClient();
  const primary = { id: 1 } as BrokerAccount;
  cache.setQueryData(brokerAccountsKey, { data: [primary] });
  cache.setQueryData(positionsStoryKey(1), { data: [{ netQuantity } as PositionsStoryRow] });

  const start = performance.now();
  const renewals: number[] = [];
  const stopListening = onRenewal(() => renewals.push(Math.round((performance.now() - start) / 1000)));
  const { unmount } = renderHook(() => useSilenceWatch(primary, () => 0), {
    wrapper: ({ children }) => <QueryClientProvider client={cache}>{children}</QueryClientProvider>,
  });
  vi.advanceTimersByTime(900_000);
  expect(renewals).toEqual(seconds);
  unmount();
  stopListening();
});

const [SUNDAY, OPENING, NOON] = ['2026-08-09T12:00:00', '2026-08-10T09:14:50', '2026-08-10T12:00:00'];

/** Opens a page. The returned function lets it run for some seconds, and returns what it has told by then. */
const watch = (cache: QueryClient, time: string, atmPremium = 0) => {
  vi.useFakeTimers();
  followClock({ time: new Date(time).getTime(), at: Date.now(), rate: 1 });
  const [primary] = cache.getQueryData(brokerAccountsKey)!.data;
  const { unmount } = renderHook(() => useSilenceWatch(primary!, () => atmPremium), {
    wrapper: ({ children }) => <QueryClientProvider client={cache}>{children}</QueryClientProvider>,
  });
  onTestFinished(unmount);
  return (seconds: number): string[] => {
    vi.mocked(enqueueSnackbar).mockClear();
    vi.advanceTimersByTime(seconds * 1000);
    return vi.mocked(enqueueSnackbar).mock.calls.map(([text]) => String(text));
  };
};

test.each([
  { title: 'at the opening', since: OPENING },
  {
    title: 'when the machine wakes after the opening',
    since: '2026-08-07T14:00:00',
    wakesAt: '2026-08-10T09:40:00',
  },
])('positions are read again $title, until the broker answers, and the day once', async (day) => {
  const { since, wakesAt } = day;
  const cache = new QueryClient();
  cache.setQueryData(brokerAccountsKey, { data: [{ id: 1 } as BrokerAccount] });
  const readDay = vi.fn(async () => ({}));
  await cache.prefetchQuery({ queryKey: ohlcKey(7), queryFn: readDay });
  let isAnswered = false;
  const read = vi.fn(async () => isAnswered);
  registerBookReader(cache, 1, read);
  watch(cache, since);
  await vi.advanceTimersByTimeAsync(5000);
  expect(read).not.toHaveBeenCalled();
  if (wakesAt) followClock({ time: new Date(wakesAt).getTime(), at: Date.now(), rate: 1 });
  await vi.advanceTimersByTimeAsync(1_200_000);
  isAnswered = true;
  read.mockClear();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(read).toHaveBeenCalledTimes(1);
  expect(readDay).toHaveBeenCalledTimes(2);
});

test('an account that lists nothing at the opening is read again for some minutes', async () => {
  const cache = new QueryClient();
  cache.setQueryData(brokerAccountsKey, { data: [{ id: 1 } as BrokerAccount] });
  cache.setQueryData(positionsStoryKey(1), { data: [] });
  const read = vi.fn(async () => true);
  registerBookReader(cache, 1, read);
  watch(cache, OPENING);
  await vi.advanceTimersByTimeAsync(240_000);
  read.mockClear();
  await vi.advanceTimersByTimeAsync(30_000);
  expect(read).toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(60_000);
  read.mockClear();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(read).not.toHaveBeenCalled();
});

test('the first prices after a lost line do not wait for a family account without a session', async () => {
  const cache = new QueryClient();
  cache.setQueryData(brokerAccountsKey, { data: [{ id: 1 }, { id: 2 }] as BrokerAccount[] });
  registerBookReader(cache, 1, async () => true);
  registerBookReader(cache, 2, () => new Promise(() => {}));
  watch(cache, NOON);
  const count = vi.fn();
  void beginCatchUp()?.then(count);
  await vi.advanceTimersByTimeAsync(100);
  expect(count).toHaveBeenCalled();
});

test.each([
  { what: 'no price of the ATM straddle, limits on it cannot act', premium: 0 },
  { what: 'the MTM is unknown, own limits cannot act', isPriced: false },
  { what: undefined },
])('names what the limits lack: $what', ({ what, premium = 200, isPriced = true }) => {
  const cache = new QueryClient();
  const accounts = [{ id: 1 }, { id: 2, copyTradeStatus: 1 }] as BrokerAccount[];
  const row = {
    netQuantity: -65,
    instrument: 'NIFTY',
    expiry: '29DEC2026',
    instrumentId: 7,
    marketFeedId: 7,
  };
  const contract = { expiry: '2026-12-29T14:30:00', LotSize: 65, FreezeQty: 1800 };
  cache.setQueryData(brokerAccountsKey, { data: accounts });
  cache.setQueryData(indexContractExpirationsKey, { NIFTY: [contract] });
  writeQuote(cache, 7, 100);
  for (const { id } of accounts) {
    const marketFeedId = id === 1 || isPriced ? 7 : 8;
    cache.setQueryData(positionsStoryKey(id), { data: [{ ...row, marketFeedId } as PositionsStoryRow] });
  }
  cache.setQueryData(accountSlTargetKey(2), { sl: -1000, target: null });
  cache.setQueryData(atmSlTargetKey('SL'), { value: '250' });
  const told = watch(cache, NOON, premium)(6);
  if (what) expect(told.join()).toContain(what);
  else expect(told.join()).not.toMatch(/ATM|MTM/);
});

/** A short position of the primary account that has no price, unless its books are unread, and a scheduled exit. */
const shortWithoutPrice = ({ isRead = true, ...settings }: { isRead?: boolean; predefined_sl?: number }) => {
  const cache = new QueryClient();
  cache.setQueryData(brokerAccountsKey, { data: [{ id: 1 } as BrokerAccount] });
  cache.setQueryData(userSettingsKey, settings);
  scheduledExits(cache).count = 1;
  const contract = { expiry: '2026-08-11T14:30:00', LotSize: 65, FreezeQty: 1800 };
  cache.setQueryData(indexContractExpirationsKey, { NIFTY: [contract] });
  const option = { instrument: 'NIFTY', expiry: '11AUG2026', tradingSymbol: 'NIFTY 11AUG2026 CE 24500' };
  const row = { ...option, netQuantity: -65 } as PositionsStoryRow;
  if (isRead) cache.setQueryData(positionsStoryKey(1), { data: [row] });
  return cache;
};

const LOADING = /the instrument files are still loading, positions are not known yet/;
const CANNOT_ACT = /, stop losses cannot act\. P/;

test.each<[when: string, time: string, page: object, seconds: number, told: RegExp[]]>([
  ['on a Sunday with unread books', SUNDAY, { isRead: false }, 60, [LOADING, /yet\. Please wait$/]],
  ['while positions are unread', NOON, { isRead: false }, 60, [LOADING, CANNOT_ACT, /Please wait$/]],
  ['on a Sunday', SUNDAY, { predefined_sl: 20 }, 60, []],
  ['where nothing is armed', NOON, {}, 10, [/no prices\. Press/]],
  ['before a trouble has lasted', NOON, { predefined_sl: 20 }, 3, []],
  ['where the settings give a level', NOON, { predefined_sl: 20 }, 5, [/no prices/, CANNOT_ACT]],
  ['seconds after the opening', OPENING, { predefined_sl: 20 }, 15, [/no prices/, CANNOT_ACT]],
])('says what is true of stop losses %s', (_, time, page, seconds, expected) => {
  const told = watch(shortWithoutPrice(page), time)(seconds);
  if (expected.length === 0) expect(told).toEqual([]);
  for (const part of expected) expect(told[0]).toMatch(part);
});

test('misses the first prices only some seconds after the positions are known', () => {
  const cache = shortWithoutPrice({ isRead: false });
  const pass = watch(cache, NOON);
  pass(20);
  cache.setQueryData(positionsStoryKey(1), shortWithoutPrice({}).getQueryData(positionsStoryKey(1)));
  expect(pass(3).join()).not.toContain('no prices');
  expect(pass(3).join()).toContain('no prices');
});

test('misses the price of a single option only 15 seconds after the opening', () => {
  const pass = watch(shortWithoutPrice({ predefined_sl: 20 }), OPENING);
  const option = 'no price of NIFTY 11AUG2026 CE 24500';
  expect(pass(27).join()).not.toContain(option);
  // The stop losses of options that have a price do act.
  expect(pass(3).join()).toMatch(new RegExp(`${option}, (?!stop losses cannot act)`));
});

test('misses no price of an option that has expired, which stays open on paper', () => {
  const told = watch(shortWithoutPrice({}), '2026-08-12T12:00:00')(10);
  expect(told.join()).not.toContain('no price of');
});

test('tells of troubles that take turns', () => {
  const cache = shortWithoutPrice({});
  const books = cache.getQueryData(positionsStoryKey(1))!;
  const pass = watch(cache, NOON);
  const turns = [books, undefined, books, undefined, books].map((read) => {
    if (read) cache.setQueryData(positionsStoryKey(1), read);
    else cache.removeQueries({ queryKey: positionsStoryKey(1) });
    return pass(3).length > 0;
  });
  expect(turns).toEqual([false, false, true, true, true]);
});

test.each([
  { place: 'Dubai', offset: -240, isTold: true },
  { place: 'India', offset: -330, isTold: false },
])('a notice stands where the computer shows the time of $place: $isTold', ({ offset, isTold }) => {
  const cache = new QueryClient();
  cache.setQueryData(brokerAccountsKey, { data: [{ id: 1 } as BrokerAccount] });
  const zone = vi.spyOn(Date.prototype, 'getTimezoneOffset').mockReturnValue(offset);
  onTestFinished(() => zone.mockRestore());
  const toldAfter = watch(cache, NOON);
  followClock();
  expect(toldAfter(1).some((text) => text.includes("India's time"))).toBe(isTold);
});

const LONG_MS = 240_000;
const setClock = (by: number) => vi.setSystemTime(Date.now() + by);

test.each<[since: string, happens: (hold: () => void) => void, seconds: number[]]>([
  [
    'the last price, before which the clock was set back',
    (hold) => {
      hold();
      setClock(-LONG_MS);
      notePriceMove();
    },
    [15, 30, 60],
  ],
  [
    'a position was opened, long after the last price',
    (hold) => {
      vi.advanceTimersByTime(LONG_MS);
      hold();
    },
    [15, 45],
  ],
  [
    'the computer woke, before whose sleep no price had come for long',
    (hold) => {
      hold();
      vi.advanceTimersByTime(LONG_MS);
      setClock(LONG_MS);
    },
    [4, 19, 49],
  ],
])('the lines are opened anew in time since %s', (_, happens, seconds) => {
  const cache = new QueryClient();
  cache.setQueryData(brokerAccountsKey, { data: [{ id: 1 } as BrokerAccount] });
  const pass = watch(cache, NOON);
  notePriceMove();
  happens(() =>
    cache.setQueryData(positionsStoryKey(1), { data: [{ netQuantity: -65 } as PositionsStoryRow] }),
  );
  const start = performance.now();
  const renewals: number[] = [];
  onTestFinished(onRenewal(() => renewals.push(Math.round((performance.now() - start) / 1000))));
  pass(70);
  expect(renewals).toEqual(seconds);
});

test('the notice of missing prices stands through a sleep', () => {
  const pass = watch(shortWithoutPrice({}), NOON);
  notePriceMove();
  expect(pass(20).join()).toContain('no prices');
  vi.mocked(closeSnackbar).mockClear();
  setClock(LONG_MS);
  pass(10);
  expect(closeSnackbar).not.toHaveBeenCalled();
});

test('a hidden page opens dead lines anew, though its browser lets it look only once a minute', () => {
  const cache = new QueryClient();
  cache.setQueryData(brokerAccountsKey, { data: [{ id: 1 } as BrokerAccount] });
  cache.setQueryData(positionsStoryKey(1), { data: [{ netQuantity: -65 } as PositionsStoryRow] });
  const pass = watch(cache, NOON);
  notePriceMove();
  const renew = vi.fn();
  onTestFinished(onRenewal(renew));
  for (let minute = 0; minute < 4; minute++) {
    setClock(59_000);
    pass(1);
  }
  expect(renew).toHaveBeenCalledTimes(3);
  // The trader shows the page again.
  pass(10);
  expect(renew).toHaveBeenCalledTimes(3);
});
