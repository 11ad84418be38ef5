// @vitest-environment jsdom
import { act, cleanup, fireEvent, screen, within } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { openPage } from '../dashboard/testing/openPage';
import { atmValuesKey, quoteKey } from '../marketdata';
import {
  type BrokerAccount,
  type PositionsStoryRow,
  positionsStoryKey,
  primaryBrokerKey,
  readSymbol,
  type UserSettings,
  type XtsInstrument,
} from '../model';
import { clearAllLocalStorageData } from '../model/page';
import { CustomOrders, PrebuiltStrategies } from './page';

const place = vi.hoisted(() => vi.fn());
vi.mock('../execution/flows/customOrders', () => ({ placeCustomBuy: place, placeCustomSell: place }));
vi.mock('../model/history/noticeHistory', () => ({ saveErrorNotification: vi.fn() }));
vi.mock('../model/instruments/instrumentFiles', () => {
  const contracts = [
    { expiry: '2026-08-11T14:30:00', LotSize: 65, FreezeQty: 1801 },
    { expiry: '2026-08-25T14:30:00', LotSize: 75, FreezeQty: 1801 },
  ];
  // Every option has its symbol for an id.
  const list = {
    ofContract: () =>
      Array.from({ length: 61 }, (_, step) => ({ StrikePrice: 23_000 + step * 50 }) as XtsInstrument),
    bySymbol: (symbol: string) => (/\d$/.test(symbol) ? symbol : undefined),
    idOf: (symbol: string) => symbol,
  };
  const data = {
    indexContractExpirations: { NIFTY: contracts },
    weeklyInstruments: list,
    multiTradeInstruments: list,
  };
  return { getInstrumentData: async () => data };
});

const send = vi.fn();
beforeEach(() => {
  vi.useFakeTimers();
  place.mockReset();
  send.mockReset();
});
afterEach(() => {
  cleanup();
  clearAllLocalStorageData();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const button = (name: string) => screen.getByText<HTMLButtonElement>(name, { selector: 'button' });
const press = async (name: string) => {
  fireEvent.click(button(name));
  await pass(0);
};
const strikes = () =>
  screen.getAllByPlaceholderText<HTMLInputElement>('Select Strike').map(({ value }) => value);
const choose = (field: string, choice: string) => {
  fireEvent.mouseDown(screen.getAllByLabelText(field)[0]!);
  fireEvent.click(within(document.querySelector<HTMLElement>('ul')!).getByText(choice));
};
const open = async (content: ReactNode, settings?: UserSettings, price = 50) => {
  const page = await openPage(content, { settings });
  for (let strike = 23_000; strike <= 26_000; strike += 50)
    for (const day of [11, 25]) page.cache.setQueryData(quoteKey(`NIFTY ${day}AUG2026 CE ${strike}`), price);
  const moveAtm = (strike: number) => act(async () => page.stores.instruments.setAtmPrice(strike));
  await moveAtm(24_500);
  return { ...page, moveAtm };
};

it('untouched legs follow the ATM strike in silence; edits that it undoes are named, and hold the button', async () => {
  const { moveAtm } = await open(<PrebuiltStrategies />);
  await moveAtm(24_550);
  expect(strikes()).toEqual(['24550']);
  expect(button('Place Order').disabled).toBe(false);

  await press('Add Leg');
  await moveAtm(24_600);
  expect(strikes()).toEqual(['24600']);
  screen.getByText('The ATM strike moved: the legs were reset.');
  expect(button('Place Order').disabled).toBe(true);
  await pass(2000);
  expect(button('Place Order').disabled).toBe(false);
});

it('keeps the legs of the trader when a list of instruments comes late', async () => {
  const { stores } = await open(<PrebuiltStrategies />);
  await press('Add Leg');
  const { indexContractExpirations, setIndexContractExpirations } = stores.instruments;
  act(() => setIndexContractExpirations(structuredClone(indexContractExpirations)));
  expect(strikes()).toHaveLength(2);
});

it('places no strategy around an unknown ATM strike until the trader has changed something', async () => {
  const { moveAtm } = await open(<PrebuiltStrategies />);
  expect(button('Place Order').disabled).toBe(false);
  await moveAtm(0);
  expect(button('Place Order').disabled).toBe(true);
  screen.getByText('No ATM strike yet: choose the strikes');
  choose('Expiry', '25 Aug');
  expect(button('Place Order').disabled).toBe(false);
});

it('names the expiry of a strategy where another one is selected', async () => {
  const { stores } = await open(<PrebuiltStrategies />);
  const warning = () => screen.queryByText(/^Expiry .*, not/)?.textContent;
  expect(warning()).toBeUndefined();
  act(() => stores.instruments.setInstrumentExpiry('2026-08-25T14:30:00'));
  expect(warning()).toBe('Expiry 11 Aug, not 25 Aug');
  choose('Expiry', '25 Aug');
  expect(warning()).toBeUndefined();
});

it('rounds the quantity before it multiplies it, and waits for the answer to every leg', async () => {
  const { stores, moveAtm } = await open(<PrebuiltStrategies />);
  // The legs have the earlier expiry, and its lots.
  act(() => stores.instruments.setInstrumentExpiry('2026-08-25T14:30:00'));
  await moveAtm(24_500);
  let answer = () => {};
  place.mockReturnValueOnce(new Promise<void>((settle) => (answer = settle)));
  act(() => stores.orders.setOrderQuantity(140));
  await press('Bull Butterfly');
  await press('Place Order');
  expect(place.mock.calls.map(([{ quantity }]) => quantity / place.mock.calls[0]![0].quantity)).toEqual([
    1, 2, 1,
  ]);
  expect(place.mock.calls[0]![0].quantity % 65).toBe(0);
  expect(button('Place Order').disabled).toBe(true);
  answer();
  await pass(0);
  expect(button('Place Order').disabled).toBe(false);
});

it.each([
  ['Buy Call', [true]],
  ['Bull Call Spread', [false, false]],
])('"%s" closes what is held by an exit only if it has no other leg: %j', async (name, exits) => {
  const { cache, stores } = await open(<PrebuiltStrategies />);
  const { id } = stores.instruments.primaryBroker;
  cache.setQueryData(primaryBrokerKey, { id } as BrokerAccount);
  const held = { tradingSymbol: 'NIFTY 11AUG2026 CE 24500', netQuantity: -130 } as PositionsStoryRow;
  cache.setQueryData(positionsStoryKey(id), { data: [held] });
  await press(name);
  await press('Place Order');
  const sent = place.mock.calls.map(([order]) => order);
  expect(sent.map(({ isExit }) => isExit)).toEqual(exits);
  expect(sent.map(({ smallestLegLots }) => smallestLegLots === undefined)).toEqual(exits);
});

it('places the legs once at a double click, however soon the broker answers', async () => {
  await open(<PrebuiltStrategies />);
  for (const detail of [1, 2]) {
    fireEvent.click(button('Place Order'), { detail });
    await pass(100);
  }
  expect(place).toHaveBeenCalledOnce();
});

it.each<[UserSettings, string]>([
  [{ max_strike: 1 }, 'Selected strike 24500 exceeds your allowed max strike range OTM1'],
  [{ max_nifty_qty: 65, isPaperMode: 1 }, 'NIFTY 65 Limit reached for NIFTY 11AUG2026 CE 24700'],
  // There is room for one of two lots to buy, and for both to sell.
  [{ max_nifty_qty: 130, isPaperMode: 1 }, 'NIFTY 130 Limit reached for NIFTY 11AUG2026 CE 24700'],
])('sends no leg of a strategy when one of them is beyond %o', async (settings, reason) => {
  const { cache, stores } = await open(<PrebuiltStrategies />, settings);
  cache.setQueryData(atmValuesKey, { NIFTY: { atmPrice: 24_500 } });
  const hedge = { tradingSymbol: 'NIFTY 11AUG2026 CE 24700', netQuantity: 65 } as PositionsStoryRow;
  cache.setQueryData(positionsStoryKey(stores.instruments.primaryBroker.id), { data: [hedge] });
  act(() => stores.orders.setOrderQuantity(130));
  await press('Bearish');
  await press('Bear Call Spread');
  await press('Place Order');
  screen.getByText(`${reason}. No leg was sent.`);
  expect(place).not.toHaveBeenCalled();
});

it.each([
  ['Market Protection', {}],
  ['Market', { isPaperMode: 1 }],
])('sends no leg of a strategy when one for "%s" has no price with %o', async (orderType, settings) => {
  const { cache } = await open(<PrebuiltStrategies />, settings, 0);
  await press('Bull Call Spread');
  choose('Order Type', orderType);
  const protection = screen.queryByPlaceholderText('Limit Price');
  if (protection) fireEvent.change(protection, { target: { value: '5' } });
  cache.setQueryData(quoteKey('NIFTY 11AUG2026 CE 24700'), 30);
  await press('Place Order');
  screen.getByText('NIFTY 11AUG2026 CE 24500 has no price yet. No leg was sent.');
  expect(place).not.toHaveBeenCalled();
  cache.setQueryData(quoteKey('NIFTY 11AUG2026 CE 24500'), 100);
  await press('Place Order');
  expect(place).toHaveBeenCalledTimes(2);
});

it('sends a strategy whose legs a quantity limit cuts alike', async () => {
  const { stores } = await open(<PrebuiltStrategies />, { max_nifty_qty: 65 });
  act(() => stores.orders.setOrderQuantity(130));
  await press('Bull Call Spread');
  await press('Place Order');
  expect(place).toHaveBeenCalledTimes(2);
});

it.each([
  ['24600', 'Tab', 24_600],
  ['246', 'Tab', 24_500],
  ['250', 'Enter', 25_000],
])('"%s" and %s in a strike field show and send %i', async (text, key, strike) => {
  await open(<PrebuiltStrategies />);
  const field = screen.getByPlaceholderText('Select Strike');
  act(() => field.focus());
  fireEvent.change(field, { target: { value: text } });
  fireEvent.keyDown(field, { key });
  act(() => field.blur());
  await press('Place Order');
  expect(strikes()).toEqual([String(strike)]);
  expect(place.mock.calls.map(([{ tradingSymbol }]) => readSymbol(tradingSymbol).strike)).toEqual([strike]);
});

it('asks for its prices again when they have been forgotten, and weighs them by lots', async () => {
  const { stores, cache } = await open(<PrebuiltStrategies />, {}, 0);
  await press('Call Ratio Back Spread');
  const legs = ['NIFTY 11AUG2026 CE 24500', 'NIFTY 11AUG2026 CE 24700'];
  act(() => stores.instruments.setCustomStrikePriceMapper(new Map()));
  expect([...stores.instruments.customStrikePriceMapper.keys()]).toEqual(legs);

  screen.getByText('₹0.00 (Credit)');
  cache.setQueryData(quoteKey(legs[0]!), 100);
  cache.setQueryData(quoteKey(legs[1]!), 56.25);
  await pass(50);
  screen.getByText('₹12.50 (Debit)');
});

it('hands the payoff window a limit price as typed, and no leg without a strike', async () => {
  await open(<PrebuiltStrategies />);
  vi.stubGlobal('ipcBridge', { send });
  choose('Order Type', 'Limit');
  const price = screen.getByPlaceholderText<HTMLInputElement>('Limit Price');
  for (const key of ['0', '.0', '5']) fireEvent.change(price, { target: { value: price.value + key } });
  await press('PayOff');
  expect(send.mock.calls).toMatchObject([
    ['open-window-b', { customOrders: [{ premium: 0.05, strikePrice: 24_500 }] }],
  ]);

  await press('Add Leg');
  await press('PayOff');
  screen.getByText('Please Select a strike!');
  expect(send).toHaveBeenCalledOnce();
});

it('a custom order begins anew with another contract, and has no payoff over two expiries', async () => {
  const { stores } = await open(<CustomOrders />);
  await press('Add Leg');
  choose('Expiry', '25 Aug');
  expect(screen.queryByText('PayOff')).toBeNull();
  await press('Place Order');
  expect(screen.getAllByText('Please Select a strike!')).toHaveLength(2);
  expect(place).not.toHaveBeenCalled();

  act(() => stores.instruments.setInstrumentExpiry('2026-08-25T14:30:00'));
  expect(strikes()).toEqual(['']);
  expect(screen.queryByText('Please Select a strike!')).toBeNull();
});
