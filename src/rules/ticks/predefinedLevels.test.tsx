// @vitest-environment jsdom
import { act } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { openPage } from '../../dashboard/testing/openPage';
import { quoteKey } from '../../marketdata';
import { useTickRoutine } from '../../marketdata/page';
import { positionsStoryKey } from '../../model';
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
  clearAllLocalStorageData();
});

test.each([
  ['sl', -65, { predefined_sl: 20, sl_type: 'Percentage', is_trailing: true }, '121.62', true],
  ['sl', 65, { predefined_sl: -20, sl_quantity: '1/2 E' }, '81.35', false],
  ['target', -65, { predefined_target: 150, is_trailing: true }, null, false],
] as const)(
  'a new position gets the %s of the settings with its first price, whatever books are shown',
  async (kind, quantity, settings, value, trailing) => {
    const rules = (
      <>
        <Feed />
        <TickRules />
      </>
    );
    page = await openPage(rules, { settings, accounts: [{ id: 1, role: 'primary', brokerName: 'xts' }] });
    await hold(quantity);
    expect(recordOf(kind)).toBeUndefined();

    await act(async () => take([[ID, 101.35]]));
    const qty = 'sl_quantity' in settings ? settings.sl_quantity : '1 E';
    const given = { value, trailing, isManual: true, qty };
    expect(recordOf(kind)).toEqual(given);
    expect(recordOf(kind === 'sl' ? 'target' : 'sl')).toBeUndefined();

    // Once: neither another price nor a fill gives it anew.
    await act(async () => take([[ID, 101]]));
    await hold(2 * quantity);
    expect(page.cache.getQueryData(quoteKey(ID))).toBe(101);
    expect(recordOf(kind)?.value).toBe(value);
  },
);
