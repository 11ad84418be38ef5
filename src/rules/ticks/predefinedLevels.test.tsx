// @vitest-environment jsdom
import { act } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { openPage } from '../../dashboard/testing/openPage';
import { quoteKey } from '../../marketdata';
import { useTickRoutine } from '../../marketdata/page';
import { type BrokerAccount, followClock, positionsStoryKey } from '../../model';
import { clearAllLocalStorageData } from '../../model/page';
import { slTargetKey } from '../../orderupdates';
import { positionOf } from '../testing/positions';
import { TickRules } from './TickRules';

vi.mock('../../model/history/noticeHistory', () => ({ saveErrorNotification: vi.fn() }));
vi.mock('../../model/instruments/instrumentFiles', () => ({
  getInstrumentData: async () => ({ indexContractExpirations: {} }),
}));

const ID = 24_500;

let page: Awaited<ReturnType<typeof openPage>>;
let take: ReturnType<typeof useTickRoutine>;
const Feed = () => {
  take = useTickRoutine();
  return null;
};
const hold = (quantity: number) =>
  act(async () => {
    const data = [positionOf(`NIFTY 18AUG2026 CE ${ID}`, quantity)];
    page.cache.setQueryData(positionsStoryKey(1), { data });
  });
const recordOf = (kind: 'sl' | 'target') => page.cache.getQueryData(slTargetKey(kind, ID))?.data;

afterEach(() => {
  page.close();
  followClock();
  clearAllLocalStorageData();
});

const rules = (
  <>
    <Feed />
    <TickRules />
  </>
);
const accounts: Partial<BrokerAccount>[] = [{ id: 1, role: 'primary', brokerName: 'xts' }];

test.each([
  ['sl', -65, { predefined_sl: 20, sl_type: 'Percentage', is_trailing: true }, '121.62', true],
  ['sl', 65, { predefined_sl: -20, sl_quantity: '1/2 E' }, '81.35', false],
  ['target', -65, { predefined_target: 150, is_trailing: true }, null, false],
] as const)(
  'a new position gets the %s of the settings with its first price, whatever books are shown',
  async (kind, quantity, settings, value, trailing) => {
    page = await openPage(rules, { settings, accounts });
    await hold(quantity);
    expect(recordOf(kind)).toBeUndefined();

    await act(async () => take([[ID, 101.35]]));
    const qty = 'sl_quantity' in settings ? settings.sl_quantity : '1 E';
    const given = { value, trailing, isManual: true, qty };
    expect(recordOf(kind)).toEqual(given);
    expect(recordOf(kind === 'sl' ? 'target' : 'sl')).toBeUndefined();

    // The level is given once: neither another price nor a fill gives it anew.
    await act(async () => take([[ID, 101]]));
    await hold(2 * quantity);
    expect(page.cache.getQueryData(quoteKey(ID))).toBe(101);
    expect(recordOf(kind)?.value).toBe(value);
  },
);

test.each([
  ['its own trade', ID, '41.00'],
  ['the last price if that stays', 1, '80.00'],
])('where an option hardly trades, the levels of a new position measure from %s', async (_, moved, value) => {
  const setClock = (time: string) =>
    followClock({ time: new Date(`2026-08-12T${time}`).getTime(), at: 0, rate: 0 });
  setClock('09:30:00');
  page = await openPage(rules, { settings: { predefined_target: 20 }, accounts });
  await act(async () => take([[ID, 100]]));
  setClock('10:00:00');
  await hold(-65);
  expect(recordOf('target')).toBeUndefined();
  for (const [second, price] of [60, 61, 62, 63].entries()) {
    setClock(`10:00:0${second}`);
    // Other options trade all the time.
    await act(async () => take([[second > 0 ? moved : 1, price]]));
  }
  expect(recordOf('target')?.value).toBe(value);
});
