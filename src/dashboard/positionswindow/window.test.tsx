// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { openDesktop } from '../../app/testing/desktop';
import type { BrokerWisePositions } from '../../execution';
import {
  InstrumentIntervals,
  originalInstrumentIntervals,
  storedBrokerColumns,
  type UserSettings,
} from '../../model';
import { DEFAULT_BROKER_COLUMNS, loadBrokerColumns } from './layout';
import { PositionWindowApp } from './PositionWindowApp';

vi.mock('../../model/history/noticeHistory', () => ({ saveErrorNotification: vi.fn() }));

const position = (type: string, strike: number, netQuantity: number, fields = {}) => ({
  tradingSymbol: `NIFTY 05JUN2026 ${type} ${strike}`,
  instrument: 'NIFTY',
  expiry: '05JUN2026',
  derivativeType: type,
  strikePrice: String(strike),
  netQuantity,
  avgSellPrice: 100,
  closedSellQuantity: Math.max(-netQuantity, 0),
  ltp: 90,
  pnl: 750,
  ...fields,
});

const account = (id: number, positions: object[] = [], fields = {}) =>
  ({
    brokerId: id,
    brokerDetails: { id, role: id === 1 ? 'primary' : 'secondary', interactiveUserId: `U${id}` },
    interactiveUserId: `U${id}`,
    multiplier: 1,
    margins: { total: '2500.0' },
    positions,
    ...fields,
  }) as BrokerWisePositions;

const indexContractExpirations = { NIFTY: [{ expiry: '2026-06-05T14:30:00', LotSize: 75, FreezeQty: 1800 }] };

let desktop: ReturnType<typeof openDesktop>;
beforeEach(() => {
  desktop = openDesktop({});
  render(
    <QueryClientProvider client={new QueryClient()}>
      <PositionWindowApp />
    </QueryClientProvider>,
  );
});
afterEach(() => {
  cleanup();
  desktop.close();
  localStorage.clear();
  Object.assign(InstrumentIntervals, originalInstrumentIntervals);
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const start = (...brokerData: BrokerWisePositions[]) =>
  act(() => desktop.push('positionWindow', { theme: 'light', brokerData }));
const live = (brokerData: BrokerWisePositions[], userSettings: UserSettings = {}) =>
  act(() =>
    desktop.push('receive-in-position-window', { brokerData, indexContractExpirations, userSettings }),
  );
const rows = (selector: string) =>
  [...document.querySelectorAll(selector)].map((row) =>
    [...row.children].map((cell) => cell.textContent).join('|'),
  );
const expanded = () =>
  [...document.querySelectorAll('[aria-expanded]')].map((button) => button.ariaExpanded === 'true');
const sent = (channel: string) =>
  desktop.send.mock.calls.filter(([name]) => name === channel).map(([, value]) => value);

it('says that its figures stand still while the main page sends none', () => {
  vi.useFakeTimers();
  const pass = (seconds: number) => {
    for (let step = 0; step < seconds * 20; step += 1) act(() => void vi.advanceTimersByTime(50));
  };
  live([account(1)]);
  pass(9);
  expect(screen.queryByRole('alert')).toBeNull();
  pass(1);
  expect(screen.getByRole('alert').textContent).toContain('these figures stand still');
  live([account(1)]);
  pass(1);
  expect(screen.queryByRole('alert')).toBeNull();
});

it("keeps the main page's standing notice in sight for as long as it stands there", () => {
  vi.useFakeTimers();
  const hear = (standingNotice?: string) => {
    act(() => desktop.push('receive-in-position-window', { standingNotice }));
    for (let step = 0; step < 100; step += 1) act(() => void vi.advanceTimersByTime(50));
  };
  const alerts = () => screen.queryAllByRole('alert').map(({ textContent }) => textContent);
  hear('Primary: no prices');
  expect(alerts()).toEqual([expect.stringContaining('Main window: Primary: no prices')]);
  hear('Primary: log in again');
  expect(alerts()).toEqual([expect.stringContaining('log in again')]);
  hear();
  expect(alerts()).toEqual([]);
});

it('opens the first account of a start record, and is emptied by a live one alone', () => {
  start(account(1), account(2));
  start();
  live([account(2), account(1), account(3)]);
  expect(expanded()).toEqual([true, false, false]);
  live([]);
  live([account(1)]);
  expect(expanded()).toEqual([false]);
});

it('says that there are no positions only of an account whose positions have been read', () => {
  start(account(1));
  expect(rows('.sold tbody tr')).toEqual(['No Sold Positions Found']);
  live([account(1, [], { isUnread: true })]);
  expect(rows('.sold tbody tr')).toEqual(['The positions have not been read yet']);
  expect(rows('.account')).toEqual(['1|PU1|–|–|–|1|–|–|–|2500|0|0|']);
});

it('shows the figures of each account, and hides profit and loss but not the booked value', () => {
  const closed = position('PE', 24_000, 0, {
    avgBuyPrice: 80,
    closedBuyQuantity: 50,
    closedSellQuantity: 50,
  });
  const sold = [
    position('CE', 24_500, -75),
    position('PE', 24_900, -75),
    position('CE', 24_600, -75),
    closed,
  ];
  const accounts = [
    account(1, sold, { mtm: { data: 50 } }),
    account(2, [], { mtm: { data: -0.001 }, multiplier: 0, nifty_multiplier: 1.5 }),
  ];
  start(...accounts);
  expect(rows('.account')).toEqual([
    '1|PU1|₹50 (2.00)|₹23,500 (940.00)|₹31,500|1|-225|225|0|2500|0|0|',
    '2|SU2|₹0 (0.00)|₹0 (0.00)|₹0|0 / N 1.5|0|0|0|2500|0|0|Exit All',
  ]);
  expect(rows('.sold tbody tr').map((row) => row.slice(0, 21))).toEqual([
    'NIFTY|05 Jun|24600|CE',
    'NIFTY|05 Jun|24500|CE',
    'NIFTY|05 Jun|24900|PE',
  ]);
  expect(document.body.textContent).toContain(
    'Total Multiplier: 1.00NetQty: -225Sell : 225Buy : 0Total MTM: ₹ 50',
  );

  live([account(1, sold, { mtm: { data: 0, isUnknown: true } }), account(2, [], { mtm: { data: 50 } })]);
  expect(rows('.account')[0]).toContain('1|PU1|–|');
  expect(document.body.textContent).toContain('Total MTM: –');

  live(accounts, { hide_pnl: 1 });
  expect(rows('.account')[0]).toContain('|₹Hide|₹23,500 (940.00)|');
  expect(rows('.sold tbody tr')[0]).toContain('|-75|90.00|₹100.00|Hide');
  expect(document.body.textContent).not.toContain('Total MTM');
});

it("marks what a reconcile would correct, by the user's own strike intervals", () => {
  const shifted = (id: number, strike: number) => account(id, [position('CE', strike, -75)], { copy_to: 1 });
  live([account(1, [position('CE', 24_500, -75)]), shifted(2, 24_600), shifted(3, 24_550)], {
    nifty_interval: 100,
  });
  fireEvent.click(screen.getByText('Expand All'));
  expect(rows('.outOfLine').map((row) => row.slice(0, 18))).toEqual([
    expect.stringContaining('3|SU3'),
    'NIFTY|05 Jun|24550',
  ]);
});

it('locks the reconcile and the exit of each account for five seconds', () => {
  vi.useFakeTimers();
  live([account(1), account(2), account(3)]);
  const pressAll = () => {
    for (const button of [screen.getByLabelText('Reconcile'), ...screen.getAllByText('Exit All')])
      fireEvent.click(button);
    return [sent('auto-reconcile-clicked').length, sent('execute-exit-clicked').length];
  };
  expect([pressAll(), pressAll()]).toEqual([
    [1, 2],
    [1, 2],
  ]);
  act(() => vi.advanceTimersByTime(5000));
  expect([pressAll(), expanded()]).toEqual([
    [2, 4],
    [false, false, false],
  ]);
});

it('exits no account whose row has just moved under the pointer', () => {
  vi.useFakeTimers();
  vi.spyOn(Element.prototype, 'getBoundingClientRect').mockImplementation(function (this: Element) {
    return { top: 38 * [...document.querySelectorAll('.account')].indexOf(this) } as DOMRect;
  });
  const third = account(3);
  live([account(1), account(2), third]);
  act(() => vi.advanceTimersByTime(1001));
  live([account(1), third]);
  const press = (detail: number) => {
    fireEvent.click(screen.getByText('Exit All'), { detail });
    return sent('execute-exit-clicked');
  };
  expect(press(1)).toEqual([]);
  screen.getByText(/^The rows have just moved/);
  live([account(1), account(3, [], { multiplier: 2 })]);
  act(() => vi.advanceTimersByTime(1001));
  expect(press(1)).toEqual([3]);
});

it('leaves a gap where an account goes under the pointer, until that goes as well', () => {
  live([account(1), account(2), account(3)]);
  fireEvent.pointerMove(screen.getByText('U3'));
  live([account(1), account(3)]);
  const labels = () => rows('.account').map((row) => row.split('|', 2).join(' '));
  expect(labels()).toEqual(['1 PU1', ' SU2', '3 SU3']);
  vi.useFakeTimers();
  fireEvent.pointerMove(document.body);
  act(() => vi.advanceTimersByTime(1000));
  live([account(1), account(3)]);
  expect(labels()).toEqual(['1 PU1', '2 SU3']);
});

it('compares no account with a former primary that has left a gap', () => {
  const sold = [position('CE', 24_500, -75)];
  live([account(1), account(2, sold), account(3, sold)]);
  fireEvent.pointerMove(screen.getByText('U3'));
  const primary = { brokerDetails: { id: 2, role: 'primary', interactiveUserId: 'U2' } };
  live([account(2, sold, primary), account(3, sold)]);
  expect(rows('.outOfLine')).toEqual([]);
});

it('leaves the base multiplier of an account at 0 when another one is changed', () => {
  live([account(1), account(2, [], { multiplier: 0, nifty_multiplier: 1 })]);
  fireEvent.click(screen.getByLabelText('Set Multiplier'));
  fireEvent.change(screen.getByPlaceholderText('Nifty Multiplier'), { target: { value: '2' } });
  fireEvent.click(screen.getByText('Update'));
  expect(sent('update-broker-multiplier')).toEqual([
    { id: 2, multiplier: 0, nifty_multiplier: 2, sensex_multiplier: null },
  ]);
});

it.each([
  ['Set Multiplier', 'Multiplier (Base / Sensex)'],
  ['Auto Multipliers', 'Multiplier of U2'],
])('"%s" says that an account which copies nothing any more keeps its positions', (button, field) => {
  const held = [position('CE', 24_500, -75)];
  live([account(1), account(2, held), account(3, held, { multiplier: 0, nifty_multiplier: 2 })]);
  fireEvent.click(screen.getAllByRole('button', { name: button })[0]!);
  expect(screen.queryByText(/Positions are open/)).toBeNull();
  fireEvent.change(screen.getByLabelText(field, { selector: 'input' }), { target: { value: '' } });
  screen.getByText(/Positions are open at U2\. With a multiplier of 0, no stop loss/);
});

it('sends 0 for an empty multiplier, and nothing for one below 0', () => {
  live([account(1), account(2, [], { sensex_multiplier: 2 })]);
  fireEvent.click(screen.getByLabelText('Set Multiplier'));
  const base = screen.getByPlaceholderText('1.0');
  for (const value of ['-1', '']) {
    fireEvent.change(base, { target: { value } });
    fireEvent.keyDown(base, { key: 'Enter' });
  }
  expect(sent('update-broker-multiplier')).toEqual([
    { id: 2, multiplier: 0, nifty_multiplier: null, sensex_multiplier: 2 },
  ]);
});

it.each([
  [{}, { multiplier: 0.5, nifty_multiplier: null }],
  [{ nifty_multiplier: 0.4 }, { multiplier: 0.03, nifty_multiplier: 0.4 }],
])('leaves Nifty what it has, %o, where the margins give it nothing', (own, kept) => {
  const small = { multiplier: 0.5, nifty_multiplier: null, margins: { total: '300000.0' }, ...own };
  live([account(1, [], { margins: { total: '10000000.0' } }), account(2, [], small)]);
  fireEvent.click(screen.getByLabelText('Set Multiplier'));
  fireEvent.click(screen.getByLabelText('Open Multiplier Calculator'));
  fireEvent.click(screen.getByText('Apply Auto Multipliers'));
  screen.getByText('The margins give no multiplier for U2 (Nifty): it stays as it was.');
  fireEvent.click(screen.getByText('Auto All (Sensex & Nifty)'));
  fireEvent.click(screen.getByText('Update'));
  const set = { id: 2, sensex_multiplier: 0.03, ...kept };
  expect(sent('update-broker-multiplier')).toEqual([set, set]);
});

it.each([
  ['0.0', '5000000.0'],
  ['1000000.0', '-5000.0'],
])('applies no multiplier by an example margin, at funds of %s and %s', (primary, own) => {
  live([account(1, [], { margins: { total: primary } }), account(2, [], { margins: { total: own } })]);
  fireEvent.click(screen.getByLabelText('Set Multiplier'));
  fireEvent.click(screen.getByLabelText('Open Multiplier Calculator'));
  fireEvent.click(screen.getByText('Apply Auto Multipliers'));
  expect(sent('update-broker-multiplier')).toEqual([]);
});

it('lays stored columns over the defaults', () => {
  vi.spyOn(console, 'error').mockReturnValue();
  localStorage.setItem(storedBrokerColumns.name, '[{"field":"mtm","hide":true}]');
  expect(loadBrokerColumns()).toEqual([
    { ...DEFAULT_BROKER_COLUMNS[2], hide: true },
    ...DEFAULT_BROKER_COLUMNS.toSpliced(2, 1),
  ]);
  localStorage.setItem(storedBrokerColumns.name, 'no list');
  expect(loadBrokerColumns()).toEqual(DEFAULT_BROKER_COLUMNS);
});
