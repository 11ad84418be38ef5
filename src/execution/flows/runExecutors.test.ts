import { QueryClient } from '@tanstack/react-query';
import { expect, it, vi } from 'vitest';
import { primaryBrokerKey, userSettingsKey } from '../../model';
import { orderBookKey } from '../keys';
import type { OrderExecutor } from '../records';
import { CALL, primaryAccount } from '../testing/market';
import { runExecutors, runLegs } from './runExecutors';

vi.mock('../../shell/logging/page', () => ({ logError: vi.fn() }));

/** Executors that note when they start and end; "1b2" is the second buy of account 1. */
const recorder = () => {
  const events: string[] = [];
  const executor = (name: string): OrderExecutor => ({
    brokerId: Number(name[0]),
    brokerName: 'xts',
    label: name,
    tradingSymbol: CALL,
    quantity: 65,
    isUnclear: name.endsWith('?!'),
    drop: () => {},
    cutTo: () => {},
    execute: async () => {
      events.push(`${name} starts`);
      await new Promise((resolve) => setTimeout(resolve));
      events.push(`${name} ends`);
      if (name.endsWith('!')) return null;
      return { result: { data: { result: { AppOrderID: name } } }, brokerAlias: 'xts', arrivedAt: 5 };
    },
  });
  return { events, executor };
};

it.each([
  [false, ['b1', 's1']],
  [true, ['s1', 'b1']],
])('pairs buys with sells on each account (sell first: %s)', async (sellFirst, [first, second]) => {
  const { events, executor } = recorder();
  const setTimestamp = vi.fn();
  await runExecutors({
    buys: ['1b1', '1b2', '2b1!'].map(executor),
    sells: ['1s1', '1s2', '1s3', '2s1'].map(executor),
    sellFirst,
    cache: new QueryClient(),
    setTimestamp,
  });
  // An order waits only for the other half of its pair.
  expect(events.slice(0, 4).every((event) => event.endsWith('starts'))).toBe(true);
  expect(events.indexOf(`1${first} ends`)).toBeLessThan(events.indexOf(`1${second} starts`));
  expect(events.indexOf('2s1 ends')).toBeGreaterThan(0);
  expect(setTimestamp.mock.calls.toSorted()).toEqual(
    ['1b1', '1b2', '1s1', '1s2', '1s3', '2s1'].map((name) => [name, 5]),
  );
});

it('lets an exit wait a second for an answer that stays away, and a sale until its hedge stands', async () => {
  vi.useFakeTimers();
  const { events, executor } = recorder();
  const silent = (name: string) => ({ ...executor(name), execute: () => new Promise<never>(() => {}) });
  void runExecutors({
    buys: ['1b1', '1b2'].map(silent),
    sells: [{ ...executor('1s1'), isExit: true }, executor('1s2')],
    cache: new QueryClient(),
    setTimestamp: vi.fn(),
  });
  await vi.advanceTimersByTimeAsync(999);
  expect(events).toEqual([]);
  await vi.advanceTimersByTimeAsync(60_000);
  vi.useRealTimers();
  expect(events).toEqual(['1s1 starts', '1s1 ends']);
});

// "!" fails, "?!" may have been taken all the same.
it.each([
  ['successful', [['1b', '2b'], ['1s']]],
  ['incomplete', [['1b', '2b!'], ['1s']]],
  ['incomplete', [['1b'], []]],
  ['incomplete', [['1b!', '2b?!']]],
  ['refused', [['1b!', '2b!'], []]],
  ['refused', [[]]],
])('an action is %s with the legs %j', async (result, legs) => {
  const buys = legs.map((names) => names.map(recorder().executor));
  expect(await runLegs({ buys, cache: new QueryClient(), setTimestamp: vi.fn() })).toBe(result);
});

it('reads the paper order book again after paper orders', async () => {
  const cache = new QueryClient();
  const book = { data: { data: [] } };
  vi.stubGlobal('ipcBridge', { invoke: vi.fn().mockResolvedValue(book) });
  cache.setQueryData(userSettingsKey, { isPaperMode: 1 });
  cache.setQueryData(primaryBrokerKey, primaryAccount({ id: -1, isPaperTrade: true }));
  await runExecutors({ cache, setTimestamp: vi.fn() });
  await vi.waitFor(() => expect(cache.getQueryData(orderBookKey(-1))).toEqual(book));
  vi.unstubAllGlobals();
});
