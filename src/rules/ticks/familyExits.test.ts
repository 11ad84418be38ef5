// @vitest-environment jsdom
import { enqueueSnackbar } from 'notistack';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { exitMultiplePositions, registerBookReader, sideOrdersOf } from '../../execution/page';
import {
  type BrokerAccount,
  brokerAccountsKey,
  positionsStoryKey,
  primaryBrokerKey,
  userSettingsKey,
} from '../../model';
import { held, openManagedBook } from '../testing/managedBook';
import { followersLeft, followOn, watchFamily } from './familyExits';

vi.mock('notistack', async (original) => ({
  ...(await original<object>()),
  closeSnackbar: vi.fn(),
  enqueueSnackbar: vi.fn(),
}));
vi.mock('../../execution/page', async (original) => ({
  ...(await original<object>()),
  exitMultiplePositions: vi.fn(),
}));

beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2026-08-10T10:00:00') });
  vi.mocked(exitMultiplePositions).mockReset();
});
afterEach(() => vi.useRealTimers());

const CALL = 'CE 24000';

it.each([
  { what: 'its exit has failed', primary: [130, 0], family: [130, 130], ordered: [130, 130, 130] },
  { what: 'it has followed', primary: [130, 0], family: [130, 0], ordered: [] },
  {
    what: 'it is half the size',
    primary: [260, 130],
    family: [130, 130],
    multiplier: 0.5,
    ordered: [65, 65, 65],
  },
  { what: 'half a lot is its share', primary: [130, 65], family: [65, 65], multiplier: 0.5, ordered: [] },
  { what: 'it holds more of its own', primary: [260, 130], family: [390, 260], ordered: [] },
  { what: 'it copies nothing', primary: [130, 0], family: [130, 130], multiplier: 0, ordered: [] },
  { what: 'the primary opens anew', primary: [130, 0], family: [130, 130], reopens: true, ordered: [130] },
  {
    what: 'only the family trades',
    primary: [130, 130],
    family: [130, 130],
    alone: true,
    ordered: [130, 130, 130],
  },
  {
    what: 'it opens anew itself',
    primary: [130, 130],
    family: [130, 130],
    alone: true,
    reopens: true,
    ordered: [130],
  },
])('after an exit of the primary a family account closes $ordered: $what', async (turn) => {
  const { primary, family, multiplier = 1, alone, reopens, ordered } = turn;
  const { cache, page, hold } = openManagedBook();
  const account = { id: 2, copyTradeStatus: 1, multiplier } as BrokerAccount;
  cache.setQueryData(userSettingsKey, { disable_primary: alone ? 1 : 0 });
  cache.setQueryData(primaryBrokerKey, page.primary);
  cache.setQueryData(brokerAccountsKey, { data: [page.primary, account] });
  const holdAt = (turn: 0 | 1) => {
    cache.setQueryData(positionsStoryKey(2), { data: [held(CALL, family[turn]!)] });
    return hold(held(CALL, primary[turn]!));
  };
  const followFamily = watchFamily(cache, holdAt(0));
  holdAt(1);
  followFamily(true);
  // After 2, 4 and 8 s.
  await vi.advanceTimersByTimeAsync(3000);
  if (reopens) sideOrdersOf(cache, alone ? 2 : 1, `NIFTY 29DEC2026 ${CALL}`, 'BUY').add({ quantity: 65 });
  await vi.advanceTimersByTimeAsync(6000);
  const legs = vi.mocked(exitMultiplePositions).mock.calls.flatMap(([exit]) => exit.legs);
  expect(legs.map(({ netQuantity }) => netQuantity)).toEqual(ordered);
  for (const leg of legs)
    expect(leg).toMatchObject({ action: 'SELL', isExit: true, positionBroker: account });
  cache.clear();
  await vi.advanceTimersByTimeAsync(20_000);
});

it('the next page goes on where a reload has cut an exit off, once it knows what the account holds', async () => {
  const account = { id: 2, copyTradeStatus: 1, multiplier: 1 } as BrokerAccount;
  const open = () => {
    const { cache, page, hold } = openManagedBook();
    cache.setQueryData(primaryBrokerKey, page.primary);
    cache.setQueryData(brokerAccountsKey, { data: [page.primary, account] });
    cache.setQueryData(positionsStoryKey(2), { data: [held(CALL, 130)] });
    return { cache, hold };
  };
  const last = open();
  const refused = watchFamily(last.cache, last.hold(held(CALL, 130)));
  watchFamily(last.cache, last.hold(held(CALL, 130)));
  refused(false);
  const [cutOff, ...others] = JSON.parse(JSON.stringify(followersLeft(last.cache)));
  expect(others).toEqual([]);

  const next = open();
  next.hold(held(CALL, 0));
  let isRead = false;
  for (const id of [1, 2]) registerBookReader(next.cache, id, async () => isRead);
  void followOn(next.cache, cutOff);
  await vi.advanceTimersByTimeAsync(8000);
  expect(exitMultiplePositions).not.toHaveBeenCalled();
  expect(vi.mocked(enqueueSnackbar).mock.lastCall?.[0]).toContain('it is not known yet whether');
  isRead = true;
  await vi.advanceTimersByTimeAsync(3000);
  expect(exitMultiplePositions).toHaveBeenCalledOnce();
  for (const { cache } of [last, next]) cache.clear();
  await vi.advanceTimersByTimeAsync(20_000);
});
