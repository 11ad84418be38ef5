// @vitest-environment jsdom
import { enqueueSnackbar } from 'notistack';
import { expect, it, vi } from 'vitest';
import { sideOrdersOf } from '../../execution/page';
import { atmValuesKey } from '../../marketdata';
import type { PositionsStoryRow } from '../../model';
import { getStoredValue } from '../../model/page';
import { storedSpotWiseSlTarget } from '../../orderupdates';
import type { AtmSlTargetRecord } from '../records';
import { held, openManagedBook } from '../testing/managedBook';
import { reachedAtmLevel, trailAtmSl } from './atmLimits/atmLevels';
import { followSpotLevels, writeSpotLevel } from './spotWise';

vi.mock('notistack', async (original) => ({
  ...(await original()),
  enqueueSnackbar: vi.fn(),
  closeSnackbar: vi.fn(),
}));

it.each([
  ['SL', 24_100, '1', 'CE 24000', -195, [], '1'],
  ['SL', 24_101, '1', 'PE 24000', 195, ['exit SELL 195 PE 24000'], '1'],
  ['TARGET', 24_101, '1', 'CE 24000', -195, [], '1'],
  ['TARGET', undefined, '1', 'CE 24000', -195, [], '1'],
  ['TARGET', 24_099, '1/2', 'CE 24000', -195, ['exit BUY 65 CE 24000'], '1/2'],
  ['SL', 24_101, '260', 'CE 24000', -130, ['exit BUY 130 CE 24000'], '260'],
  ['SL', 24_101, 'M A', 'CE 24000', -195, ['SELL 65 CE 24000'], undefined],
  ['SL', 24_101, 'away_2', 'CE 24000', -65, ['roll: exit BUY 65 CE 24000, SELL 65 CE 24100'], 'away_2'],
  ['SL', 24_101, 'close_1', 'PE 24000', 65, ['exit SELL 65 PE 24000', 'BUY 65 PE 24050'], 'close_1'],
  ['SL', 24_101, '1', 'CE 24000', 0, [], '1'],
] as const)(
  'a spot-wise %s of 24100 at %s with "%s" on %s %i sends %j, and a reload meanwhile finds "%s"',
  (type, price, qty, option, size, sent, left) => {
    const book = openManagedBook();
    const { instrumentId } = book.hold(held(option, size))[0]!;
    writeSpotLevel(book.cache, instrumentId, {
      value: '24100',
      qty,
      instrumentId,
      type,
      instrument: 'NIFTY',
    });
    book.cache.setQueryData(atmValuesKey, { NIFTY: { syntheticFuturesPrice: price, spotPrice: 25_000 } });
    followSpotLevels(book.page);
    followSpotLevels(book.page);
    expect(book.sent).toEqual(sent);
    expect(getStoredValue(storedSpotWiseSlTarget)?.data[0]?.qty).toBe(left);
  },
);

it.each([
  ['1', 'exit BUY 195 CE 24000'],
  ['away_1', 'roll: exit BUY 130 CE 24000, SELL 130 CE 24050'],
])('a smaller exit on its way does not hold back a spot-wise "%s"', (qty, sent) => {
  const book = openManagedBook();
  const [{ instrumentId, tradingSymbol }] = book.hold(held('CE 24000', -195)) as [PositionsStoryRow];
  const entry = { value: '24100', qty, instrumentId, type: 'SL', instrument: 'NIFTY' } as const;
  writeSpotLevel(book.cache, instrumentId, entry);
  sideOrdersOf(book.cache, 1, tradingSymbol, 'BUY').add({ quantity: 65, isExit: true }).answered('1');
  book.cache.setQueryData(atmValuesKey, { NIFTY: { syntheticFuturesPrice: 24_101, spotPrice: 25_000 } });
  followSpotLevels(book.page);
  expect(book.sent).toEqual([sent]);
  expect(enqueueSnackbar).toHaveBeenLastCalledWith(`SL triggered for ${tradingSymbol}`, {
    variant: 'success',
    brokerId: 'xts',
  });
});

it.each([
  [0, undefined],
  [180, undefined],
  [200, { kind: 'SL', code: 'IE 0.5', action: 'IE', fraction: 0.5 }],
  [150, { kind: 'Target', code: 'E 1', action: 'E', fraction: 1 }],
])('an ATM straddle of %i reaches %j', (premium, reached) => {
  expect(reachedAtmLevel(premium, { value: '200', qty: 'IE 0.5' }, { value: '150' })).toEqual(reached);
});

it('lets the ATM stop loss follow new lows in whole points', () => {
  let sl: AtmSlTargetRecord = { value: '220', trailing: true, slAnchorAtm: 200, lowestAtmSeen: 200 };
  const steps = [199.5, 198.7, 210, 196.2].map((premium) => {
    sl = { ...sl, ...trailAtmSl(sl, premium) };
    return `${sl.value} ${sl.slAnchorAtm}`;
  });
  expect(steps).toEqual(['220.00 200', '219.00 199', '219.00 199', '217.00 197']);
});
