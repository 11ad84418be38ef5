import { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { BrokersAlias, followClock, indexContractExpirationsKey } from '../../model';
import { atmValuesKey, quoteKey } from '../keys';
import { AtmKeeper } from './atmKeeper';

const cache = new QueryClient();
let keeper: AtmKeeper;
let stop: () => void;
/** Legs in the order in which they were subscribed. */
let subscribed: string[];
/** Lookups wait here until the test answers them. */
let lookups: (() => void)[];
let areLookupsHeld: boolean;

/** An option's id is its strike, negative for a put; strikes above 30000 are not listed. */
const idOf = (symbol: string) => {
  const [, , type, strike] = symbol.split(' ');
  if (Number(strike) > 30000) return 0;
  return type === 'CE' ? Number(strike) : -Number(strike);
};
const price = (id: number, value: number) => cache.setQueryData(quoteKey(id), value);
const nifty = () => cache.getQueryData(atmValuesKey)?.NIFTY;
const spot = (spotPrice: number) => keeper.updateAtmValue('NIFTY', { instrumentId: 26000, spotPrice });
const settled = () => new Promise((resolve) => setTimeout(resolve));

const standAt = (time: string) => followClock({ time: new Date(time).getTime(), at: Date.now(), rate: 0 });

beforeEach(() => {
  standAt('2026-08-11T15:00');
  cache.clear();
  cache.setQueryData(indexContractExpirationsKey, {
    NIFTY: [
      { expiry: '2026-08-18T14:30:00', LotSize: 65, FreezeQty: 1800 },
      { expiry: '2026-08-11T14:30:00', LotSize: 65, FreezeQty: 1800 },
    ],
  });
  subscribed = [];
  lookups = [];
  areLookupsHeld = false;
  keeper = new AtmKeeper(cache);
  stop = keeper.start({
    brokerKind: BrokersAlias.XTS,
    getExchangeId: async (symbol) => {
      if (areLookupsHeld) await new Promise<void>((answer) => void lookups.push(answer));
      return idOf(symbol);
    },
    priceLegs: (legs) => subscribed.push(...legs.map(({ tradingSymbol }) => tradingSymbol)),
  });
});
afterEach(() => {
  stop();
  followClock();
});

test('a spot that comes nearer to another strike begins a new picture', async () => {
  await spot(24524.9);
  expect(nifty()).toMatchObject({
    initial_atm_Price: 24500,
    spotPrice: 24524.9,
    expiryDate: '11AUG2026',
    ceInitialTradingSymbol: 'NIFTY 11AUG2026 CE 24500',
    ceInitialInstrumentId: 24500,
    peInitialInstrumentId: -24500,
  });
  await spot(24510);
  expect(nifty()).toMatchObject({ initial_atm_Price: 24500, spotPrice: 24510 });
  await spot(24525);
  expect(nifty()).toMatchObject({ initial_atm_Price: 24550, ceInitialInstrumentId: 24550 });
  await spot(31000);
  expect(nifty()).toMatchObject({ initial_atm_Price: 31000, ceInitialInstrumentId: '' });
});

test.each([
  { call: 120.5, put: 100, synthetic: 24520.5, atm: 24500 },
  { call: 140, put: 100, synthetic: 24540, atm: 24550 },
])('call $call and put $put put the ATM strike at $atm', async ({ call, put, synthetic, atm }) => {
  await spot(24500);
  price(24500, call);
  price(-24500, put);
  price(24550, 90);
  price(-24550, 130);
  await settled();
  expect(nifty()).toMatchObject({
    InitialAtmValue: call + put,
    syntheticFuturesPrice: synthetic,
    atmPrice: atm,
    ceInstrumentId: atm,
    peTradingSymbol: `NIFTY 11AUG2026 PE ${atm}`,
    atmValue: atm === 24550 ? 220 : call + put,
  });
});

test('has the legs of both strikes priced, each once', async () => {
  await spot(24500);
  price(24500, 140);
  price(-24500, 100);
  await settled();
  expect(subscribed).toEqual(
    [24500, 24550].flatMap((strike) => [`NIFTY 11AUG2026 CE ${strike}`, `NIFTY 11AUG2026 PE ${strike}`]),
  );
});

test('of two overlapping calls the later one holds, whichever lookup ends first', async () => {
  await spot(24500);
  areLookupsHeld = true;
  const calls = [spot(24560), spot(24610), spot(24510)];
  for (const answer of lookups.reverse()) answer();
  await Promise.all(calls);
  expect(nifty()).toMatchObject({ initial_atm_Price: 24500, spotPrice: 24510 });
});

test('legs looked up for an ATM strike that has moved on are left', async () => {
  await spot(24500);
  areLookupsHeld = true;
  price(24500, 140);
  price(-24500, 100);
  await settled();
  expect(nifty()).toMatchObject({ atmPrice: 24550, syntheticFuturesPrice: 24540 });
  price(24500, 200);
  await settled();
  expect(nifty()).toMatchObject({ atmPrice: 24600 });
  for (const answer of lookups) answer();
  await settled();
  expect(nifty()).toMatchObject({ ceInstrumentId: 24600, ceTradingSymbol: 'NIFTY 11AUG2026 CE 24600' });
});

test('writes only when something has changed, and fills no underlying without contracts', async () => {
  await spot(24500);
  price(24500, 140);
  price(-24500, 100);
  await settled();
  const before = cache.getQueryData(atmValuesKey);
  price(99999, 1);
  await spot(24500);
  await keeper.updateAtmValue('SENSEX', { instrumentId: 1, spotPrice: 80000 });
  await settled();
  expect(cache.getQueryData(atmValuesKey)).toBe(before);
});

test('after a jump there is no straddle of the old strike, unless the new one is not found for a second', async () => {
  await spot(24500);
  price(24500, 100);
  price(-24500, 100);
  await settled();
  expect(nifty()).toMatchObject({ atmPrice: 24500, atmValue: 200 });

  areLookupsHeld = true;
  price(24500, 180);
  price(-24500, 60);
  await settled();
  expect(nifty()).toMatchObject({ atmPrice: 24600, atmValue: undefined });
  await vi.waitFor(() => expect(nifty()?.atmValue).toBe(240), 1500);

  price(24600, 110);
  price(-24600, 95);
  for (const answer of lookups) answer();
  await vi.waitFor(() => expect(nifty()?.atmValue).toBe(205));
});

test('on the morning after its last day a contract gives way to the next, at the same strike too', async () => {
  await spot(24500);
  price(24500, 100);
  price(-24500, 100);
  await settled();
  expect(nifty()).toMatchObject({ expiryDate: '11AUG2026', atmValue: 200 });

  standAt('2026-08-12T09:15');
  await spot(24500);
  expect(nifty()).toMatchObject({
    expiryDate: '18AUG2026',
    ceInitialTradingSymbol: 'NIFTY 18AUG2026 CE 24500',
  });
  await settled();
  expect(nifty()?.ceTradingSymbol).toBe('NIFTY 18AUG2026 CE 24500');
});
