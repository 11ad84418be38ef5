// @vitest-environment jsdom
import { enqueueSnackbar } from 'notistack';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { sideOrdersOf } from '../../execution/underway';
import { atmValuesKey } from '../../marketdata';
import { followClock, type PositionsStoryRow } from '../../model';
import { getStoredValue } from '../../model/page';
import { storedSpotWiseSlTarget } from '../../orderupdates';
import type { AtmSlTargetRecord } from '../records';
import { held, idOf, type ManagedBook, openManagedBook } from '../testing/managedBook';
import { reachedAtmLevel, trailAtmSl } from './atmLimits/atmLevels';
import { followSpotLevels, writeSpotLevel } from './spotWise';

vi.mock('notistack', async (original) => ({
  ...(await original()),
  enqueueSnackbar: vi.fn(),
  closeSnackbar: vi.fn(),
}));

const itIs = (time: string) =>
  followClock({ time: new Date(`2026-12-28T${time}`).getTime(), at: Date.now(), rate: 1 });
beforeEach(() => itIs('10:00'));
afterEach(() => followClock());

const showFuture = (book: ManagedBook, syntheticFuturesPrice: number | undefined) => {
  const [ceInitialInstrumentId, peInitialInstrumentId] = ['CE 24000', 'PE 24000'].map(idOf);
  const NIFTY = { syntheticFuturesPrice, spotPrice: 25_000, ceInitialInstrumentId, peInitialInstrumentId };
  book.cache.setQueryData(atmValuesKey, { NIFTY });
};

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
    book.quote({ 'CE 24000': 150, 'PE 24000': 50 });
    showFuture(book, price);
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
  book.quote({ 'CE 24000': 150, 'PE 24000': 50 });
  showFuture(book, 24_101);
  followSpotLevels(book.page);
  expect(book.sent).toEqual([sent]);
  expect(enqueueSnackbar).toHaveBeenLastCalledWith(`SL triggered for ${tradingSymbol}`, {
    variant: 'success',
    brokerId: 'xts',
  });
});

it('holds a spot-wise level back until call and put have both traded on the day', () => {
  const book = openManagedBook();
  const { instrumentId } = book.hold(held('CE 24000', -195))[0]!;
  const entry = { value: '24100', qty: '1', instrumentId, type: 'SL', instrument: 'NIFTY' } as const;
  writeSpotLevel(book.cache, instrumentId, entry);
  showFuture(book, 24_101);
  const sentAfter = (time: string, prices: Record<string, number>) => {
    itIs(time);
    book.quote(prices);
    followSpotLevels(book.page);
    return book.sent.length;
  };
  expect([
    sentAfter('09:10', { 'CE 24000': 150, 'PE 24000': 50 }),
    sentAfter('09:15', { 'CE 24000': 151 }),
    sentAfter('09:15', { 'PE 24000': 49 }),
  ]).toEqual([0, 0, 1]);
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
