// @vitest-environment jsdom
import { act, cleanup, fireEvent, screen, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import type { ReactNode } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openPage } from '../dashboard/testing/openPage';
import { atmValuesKey, writeQuote } from '../marketdata';
import { defaultContractExpirations, indexContractExpirationsKey, userSettingsKey } from '../model';
import { clearAllLocalStorageData } from '../model/page';
import type { AtmEntryRule } from '../rules';
import { autoDeltaRuleKey } from '../rules/keys';
import { changeAtmLevel, readAtmLevel } from '../rules/page';
import { atmEntryRules, calendarRules, pairRules, timeBasedEntryRules } from '../rules/ruleLists';
import {
  described,
  pairRuleOf,
  premiumLegOf,
  premiumRuleOf,
  stepMarket,
} from '../rules/testing/steppingRules';
import { ATMStraddlePriceSLTarget } from './atmCard/ATMStraddlePriceSLTarget';
import { AutoDelta } from './autoDelta/AutoDelta';
import { AtmRule } from './entries/AtmRule';
import { MultiLegsEntry } from './entries/MultiLegsEntry';
import { TimeBasedEntry } from './entries/TimeBasedEntry';
import { Pair } from './pair/Pair';
import { Calendar, Ratio } from './premium/PremiumForm';
import { ActiveCalendar } from './premium/PremiumList';

const send = vi.hoisted(() => vi.fn(async (_: { legs: never[] }) => 'successful'));
vi.mock('../execution/flows/exitMultiplePositions', () => ({ exitMultiplePositions: send }));
vi.mock('../model/history/noticeHistory');
vi.mock('./autoDelta/Tutorial', () => ({ Tutorial: () => null }));
vi.mock('../model/instruments/instrumentFiles', () => ({ getInstrumentData: () => new Promise(() => {}) }));

const open = async (content: ReactNode) => {
  const page = await openPage(content);
  page.cache.setQueryData(indexContractExpirationsKey, defaultContractExpirations);
  page.cache.setQueryData(atmValuesKey, stepMarket().atmValues);
  act(() => {
    page.stores.instruments.setIndexContractExpirations(defaultContractExpirations);
  });
  return page;
};
/** The cache tells the screens of a change in a task of its own. */
const drawn = () => act(() => new Promise<void>((resolve) => setTimeout(resolve)));
const fields = (label: string) => screen.getAllByLabelText<HTMLInputElement>(label);
const type = (label: string, place: number, value: string) =>
  fireEvent.change(fields(label).at(place)!, { target: { value } });
const choose = (label: string, option: string) => {
  fireEvent.mouseDown(screen.getByRole('combobox', { name: label }));
  fireEvent.click(screen.getByRole('option', { name: option }));
};
const press = (name: string, place = 0) =>
  fireEvent.click(screen.getAllByRole('button', { name }).at(place)!);

beforeEach(() => {
  clearAllLocalStorageData();
  send.mockClear();
});
afterEach(cleanup);

test('the time form appends to the list as it is, stores a side at once, and counts anew what is left', async () => {
  const { cache } = await open(<TimeBasedEntry />);
  const stored = () =>
    timeBasedEntryRules.read(cache).map((rule) => `${rule.id} ${rule.orderSide} ${rule.time} ${rule.qty}`);
  type('Qty', -1, '70');
  for (const time of ['11:00:00 AM', '02:15:00 AM', '03:00:00 PM']) {
    type('Time', -1, time);
    press('Add Rule', -1);
    await drawn();
  }
  press('SELL', 2);
  timeBasedEntryRules.change(
    cache,
    ({ id }) => id === '1',
    (rule) => ({ ...rule, isApplied: true }),
  );
  press('Add Rule', -1);
  await waitFor(() =>
    expect(stored()).toEqual(['1 SELL 02:15:00 PM 65', '2 BUY 03:00:00 PM 65', '3 SELL 03:00:00 PM 65']),
  );
  await drawn();
  press('Delete Rule', -1);
  press('Delete Rule', 0);
  expect(stored()).toEqual(['1 BUY 03:00:00 PM 65', '2 SELL 03:00:00 PM 65']);
});

test('the time form hands all but its quantity and its strike prices to another underlying', async () => {
  const { stores } = await open(<TimeBasedEntry />);
  const shown = () =>
    ['CE Strike', 'PE Strike', 'Qty', 'Time'].map(
      (label) => fields(label)[0]!.value || fields(label)[0]!.textContent,
    );
  const change = (underlying: string, lot: number) =>
    act(() => {
      stores.instruments.setInstrumentName(underlying);
      stores.orders.setOrderQuantity(lot);
    });
  type('Qty', 0, '130');
  type('Time', 0, '02:30:00 PM');
  press('SELL');
  choose('Strike type', 'Range');
  choose('PE Strike', 'None');
  change('SENSEX', 20);
  screen.getByRole('button', { name: 'BUY' });
  expect(shown()).toEqual(['ATM', 'None', '20', '02:30:00 PM']);
  choose('Strike type', 'Strike');
  change('NIFTY', 65);
  expect(shown()).toEqual(['None', 'None', '65', '02:30:00 PM']);
});

test('the time form keeps what is typed while the last entry is made', async () => {
  const { cache } = await open(<TimeBasedEntry />);
  type('Time', 0, '03:00:00 PM');
  press('Add Rule');
  await drawn();
  type('CE Premium', -1, '30');
  timeBasedEntryRules.change(
    cache,
    () => true,
    (rule) => ({ ...rule, isApplied: true }),
  );
  await waitFor(() => expect(timeBasedEntryRules.read(cache)).toEqual([]));
  await drawn();
  expect(fields('CE Premium').map(({ value }) => value)).toEqual(['30']);
});

test('an ATM row keeps what is typed while another rule is saved or acts', async () => {
  const { cache } = await open(<AtmRule />);
  for (const id of ['1', '2'])
    atmEntryRules.add(cache, { id, entryType: 'SPOT', atmEntryPrice: '24600' } as AtmEntryRule);
  await drawn();
  type('Spot Price', 1, '24700');
  type('Entry Price', 0, '150');
  const change = async (to: (rule: AtmEntryRule) => AtmEntryRule | null) => {
    atmEntryRules.change(cache, ({ id }) => id === '1', to);
    await drawn();
    return [...fields('Spot Price'), ...fields('Entry Price')].map(({ value }) => value);
  };
  expect(await change((rule) => ({ ...rule, atmAmount: 1 }))).toEqual(['24600', '24700', '150']);
  expect(await change(() => null)).toEqual(['24700', '150']);
});

test('the ATM and multi-leg forms hand all but prices and quantities to another underlying', async () => {
  const { stores } = await open(
    <>
      <AtmRule />
      <MultiLegsEntry />
    </>,
  );
  choose('PE Strike', 'None');
  type('Entry Price', 0, '150');
  choose('Starting strike', 'OTM+2');
  press('SELL', 1);
  type('No. of strikes', 0, '2');
  type('Atm Price', 0, '150');
  act(() => {
    stores.instruments.setInstrumentName('SENSEX');
    stores.orders.setOrderQuantity(20);
  });
  const shown = ['PE Strike', 'Entry Price', 'Starting strike', 'No. of strikes', 'Atm Price'].map(
    (label) => fields(label)[0]!.value || fields(label)[0]!.textContent,
  );
  expect(shown).toEqual(['None', '', 'OTM+2', '2', '']);
  expect(fields('Quantity').map(({ value }) => value)).toEqual(['20', '20']);
  screen.getByRole('button', { name: 'BUY' });
});

test('the multi-leg form stores nothing without a straddle premium, and gives an emptied quantity one lot', async () => {
  await open(<MultiLegsEntry />);
  type('Atm Price', 0, '-150');
  press('Add Rule');
  await screen.findByText('Current ATM price not available. Please wait for data.');
  type('Quantity', 0, '');
  await waitFor(() => expect(fields('Quantity')[0]?.value).toBe('65'));
  expect(fields('Atm Price')[0]?.value).toBe('150');
});

test('a pair row saves its own fields alone, and an edit does not replace a rule that has entered', async () => {
  const { cache } = await open(<Pair />);
  for (const id of ['1', '2']) pairRules.add(cache, pairRuleOf({ id }));
  await drawn();
  type('SL', 1, '900');
  type('SL', 2, '9');
  press('Save rule');
  expect(pairRules.read(cache).map(({ sl }) => sl)).toEqual(['900', undefined]);
  await drawn();
  expect(fields('SL').map(({ value }) => value)).toEqual(['', '900', '9']);

  press('Edit rule');
  press('Add Rule');
  expect(pairRules.read(cache)[0]?.contracts).toEqual(['NIFTY 11AUG2026', 'SENSEX 13AUG2026']);
  press('Edit rule');
  press('Enter now');
  press('Enter now');
  press('Add Rule');
  await screen.findByText('Rule has already entered');
  await screen.findByText('Pair entry triggered order placed.');
  expect(send).toHaveBeenCalledOnce();
  expect(JSON.parse(localStorage.pairRules).data[0]).toMatchObject({
    isEntryDone: true,
    entryPrice: 700,
    activePositions: [{}, {}],
  });
});

test('a pair leg has as many lots on the other index, up to the maximum quantity', async () => {
  const { cache } = await open(<Pair />);
  type('Quantity', 0, '130');
  press('NIFTY', 1);
  expect(fields('Quantity')[0]?.value).toBe('40');
  act(() => void cache.setQueryData(userSettingsKey, { max_quantity: 100 }));
  press('SENSEX');
  expect(fields('Quantity')[0]?.value).toBe('65');
});

test('the calendar form averages by one lot of another underlying', async () => {
  const { stores } = await open(<Calendar rule={null} setRule={() => {}} />);
  type('Avg Qty', 0, '130');
  act(() => stores.instruments.setInstrumentName('SENSEX'));
  await waitFor(() => expect(fields('Avg Qty')[0]?.value).toBe('20'), { timeout: 3000 });
});

test('the auto delta form hands all but its quantity and its strike price to another underlying', async () => {
  const { cache, stores } = await open(<AutoDelta />);
  const delta = { 'CE from': '40', 'CE to': '10', 'PE from': '-40', 'PE to': '-10', 'Max Count': '3' };
  for (const [name, value] of Object.entries(delta)) type(name, 0, value);
  choose('Strike type', 'Strike');
  choose('Method', 'Spread');
  type('Max Qty', 0, '130');
  act(() => stores.instruments.setInstrumentName('SENSEX'));
  expect(fields('Max Qty')[0]?.value).toBe('');
  choose('Method', 'Add Sell');
  press('Save');
  expect(Object.keys(delta).map((name) => fields(name)[0]?.value)).toEqual(Object.values(delta));
  expect(cache.getQueryData(autoDeltaRuleKey)).toBeFalsy();
});

test('a calendar row keeps what is typed through a tick, and places the rule that it shows, once', async () => {
  const { cache } = await open(<ActiveCalendar setRule={() => {}} />);
  for (const entryPrice of [101, 102]) calendarRules.add(cache, premiumRuleOf({ entryPrice, target: null }));
  await drawn();
  type('SL', 1, '14o');
  type('Avg Multiplier', 1, '130');
  calendarRules.changeInCache(
    cache,
    () => true,
    (rule) => ({ ...rule, currentPremium: 95.126 }),
  );
  await screen.findAllByText('95.13');
  press('Place Order Now', 1);
  expect(screen.getByRole('alert').textContent).toBe('SL must be a valid number');
  expect(fields('SL')[1]?.value).toBe('14o');

  type('SL', 0, '150');
  press('Add Rule');
  expect(fields('SL').map(({ value }) => value)).toEqual(['150', '14o']);
  type('SL', 1, '140');
  calendarRules.change(
    cache,
    ({ entryPrice }) => entryPrice === 101,
    () => null,
  );
  const button = screen.getAllByRole('button', { name: 'Place Order Now' })[1]!;
  writeQuote(cache, premiumLegOf().instrumentId!, 95.126);
  act(() => {
    button.click();
    button.click();
  });
  await drawn();
  expect(send.mock.calls.map(([{ legs }]) => described(legs))).toEqual([
    ['SELL 130 NIFTY 11AUG2026 CE 24500'],
  ]);
  expect(JSON.parse(localStorage.calendarRules)).toMatchObject([
    { isEntryDone: true, entryPrice: 95.13, stopLoss: 140, target: 0, multiplier: 130 },
  ]);
});

test('each leg of a ratio form follows its own number, also while both are the same', async () => {
  await open(<Ratio rule={null} setRule={() => {}} />);
  type('Ratio A', 0, '1');
  type('Ratio B', 0, '2');
  press('Add Row');
  press('1', 1);
  type('Ratio A', 0, '2');
  type('Ratio B', 0, '3');
  const legs = screen.getByLabelText('Legs');
  expect(
    within(legs)
      .getAllByText(/^[0-9]$/)
      .map(({ textContent }) => textContent),
  ).toEqual(['2', '3']);
});

test('the ATM card takes no level while the premium is unknown', async () => {
  const { cache } = await open(<ATMStraddlePriceSLTarget />);
  for (const kind of ['SL', 'Target'] as const) {
    type(`ATM ${kind}`, 0, '322');
    fireEvent.keyDown(fields(`ATM ${kind}`)[0]!, { key: 'Enter' });
    await drawn();
    expect([readAtmLevel(cache, kind)?.value, fields(`ATM ${kind}`)[0]?.value]).toEqual([undefined, '']);
  }
  expect(await screen.findAllByText('Current ATM price not available. Please wait for data.')).not.toEqual(
    [],
  );
});

test('what is typed on the ATM card after a wrong key replaces the level', async () => {
  const user = userEvent.setup();
  const { cache } = await open(<ATMStraddlePriceSLTarget />);
  act(() => changeAtmLevel(cache, 'SL', { value: '600' }));
  await drawn();
  await user.click(fields('ATM SL')[0]!);
  await user.keyboard('a700');
  expect(fields('ATM SL')[0]?.value).toBe('700');
});
