import { afterEach, beforeEach, expect, it } from 'vitest';
import { followClock } from '../../model';
import type { UserSettings } from '../../model/user/records';
import { orderEntryStart } from './orderEntryStart';

beforeEach(() => followClock({ time: Date.parse('2026-08-10T10:00:00'), at: 0, rate: 0 }));
afterEach(() => followClock());

const contract = (day: string, LotSize: string) => ({
  expiry: `2026-08-${day}T14:30:00`,
  LotSize,
  FreezeQty: '',
});
const niftyFirst = { SENSEX: [contract('13', '20')], NIFTY: [contract('04', '65'), contract('11', '65')] };
const sensexFirst = { SENSEX: [contract('10', '20')], NIFTY: [contract('11', '65')] };

it.each<[string, typeof niftyFirst | undefined, UserSettings, object]>([
  [
    'a lot of the next contract, five strikes hedged',
    niftyFirst,
    { hedge_interval: 0, nifty_default_qty: 0 },
    {
      instrumentName: 'NIFTY',
      instrumentExpiry: '2026-08-11T14:30:00',
      hedgeFlag: false,
      hedgeDistance: 250,
      orderQuantity: 65,
    },
  ],
  [
    'the lots and the hedge of the settings',
    niftyFirst,
    { is_hedge: '1', hedge_interval: 3, lot_multiplier: '4', sensex_default_qty: 100 },
    { hedgeFlag: true, hedgeDistance: 150, orderQuantity: 260 },
  ],
  [
    'the underlying’s own quantity',
    sensexFirst,
    { lot_multiplier: 4, sensex_default_qty: 100, nifty_default_qty: 130 },
    { instrumentName: 'SENSEX', hedgeDistance: 500, orderQuantity: 100 },
  ],
  [
    'NIFTY and the hedge of the settings while the instrument files are on their way',
    undefined,
    { is_hedge: 1, lot_multiplier: 5 },
    { instrumentName: 'NIFTY', hedgeFlag: true, hedgeDistance: 250, orderQuantity: 325 },
  ],
])('starts with %s', (_, contracts, settings, start) =>
  expect(orderEntryStart(contracts, settings)).toMatchObject(start),
);

it('starts with nothing when every contract has expired', () =>
  expect(orderEntryStart({ NIFTY: [contract('04', '65')] }, {})).toBeNull());
