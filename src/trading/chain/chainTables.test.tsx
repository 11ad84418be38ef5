// @vitest-environment jsdom
import { act, cleanup, fireEvent, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { openPage } from '../../dashboard/testing/openPage';
import { quoteKey } from '../../marketdata';
import { type BrokerAccount, type PositionsStoryRow, positionsStoryKey } from '../../model';
import { positionOf } from '../../rules/testing/positions';
import { ChainPopover } from './ChainPopover';
import { StraddleTable } from './StraddleTable';
import { StrangleTable } from './StrangleTable';

vi.mock('../../model/instruments/instrumentFiles', () => ({
  getInstrumentData: async () => ({ indexContractExpirations: {} }),
}));

const chain = { instrumentName: 'NIFTY', instrumentExpiry: '2026-12-29T14:30:00', displayRowMultiplier: 2 };

beforeEach(() => {
  vi.useFakeTimers();
  Element.prototype.scrollBy = vi.fn();
});
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const rows = () => screen.getAllByRole('row').slice(1);
const textOf = (row: HTMLElement | undefined) =>
  [...(row?.querySelectorAll('td') ?? [])].map(({ textContent }) => textContent);

it('a strike shows its prices as they came, their sum, and what the shown account holds at any broker', async () => {
  const accounts = [{ id: 1, role: 'primary', brokerName: 'xts' }] as BrokerAccount[];
  const { cache, stores } = await openPage(<StraddleTable {...chain} />, { accounts });
  act(() => {
    stores.instruments.setAtmPrice(24_500);
    stores.instruments.setStrikePriceMapper(
      new Map([
        ['24500CE', 71],
        ['24500PE', 72],
      ]),
    );
    stores.instruments.setPositionBroker({ id: 2, brokerName: 'Zerodha' } as BrokerAccount);
    const row = (instrumentId: number, marketFeedId: number, netQuantity: number) =>
      ({ instrumentId, marketFeedId, netQuantity }) as PositionsStoryRow;
    cache.setQueryData(positionsStoryKey(2), { data: [row(5, 71, 50), row(71, 72, -12_345)] });
    cache.setQueryData(quoteKey(71), 101.5);
    cache.setQueryData(quoteKey(72), 0);
  });
  await pass(20);
  expect(textOf(rows()[2])).toEqual(['B101.5S', '502450012.3K', 'S-B', '101.50', 'SB']);
  expect(textOf(rows()[1])[3]).toBe('0.00');
  expect(rows()[2]?.getAttribute('aria-current')).toBe('true');
});

it('takes all that closes a position, also where that is more than "Max Quantity"', async () => {
  const cell = { type: 'CE', price: 24_500 } as const;
  const popover = (
    <ChainPopover kind="Straddle" mode="buy" setMode={vi.fn()} anchor={() => document.body} {...{ cell }} />
  );
  const accounts = [{ id: 1, role: 'primary', brokerName: 'xts' }] as BrokerAccount[];
  const { cache, stores } = await openPage(popover, { accounts, settings: { max_quantity: 1000 } });
  act(() => {
    stores.instruments.setInstrumentName('NIFTY');
    stores.instruments.setInstrumentExpiry('2026-08-18T14:30:00');
    cache.setQueryData(positionsStoryKey(1), { data: [positionOf('NIFTY 18AUG2026 CE 24500', -1300)] });
  });
  const field = screen.getByRole<HTMLInputElement>('spinbutton');
  for (const value of ['130', '1300', '1365']) fireEvent.change(field, { target: { value } });
  expect(field.value).toBe('1300');
});

it('does not let the trader wait for prices that never come', async () => {
  const accounts = [{ id: 1, role: 'primary', brokerName: 'Greek' }] as BrokerAccount[];
  const { stores } = await openPage(<StraddleTable {...chain} />, { accounts });
  screen.getByText(/^Waiting for prices/);
  act(() => stores.instruments.setInstrumentName('RELIANCE'));
  screen.getByText('Greek sends no price of RELIANCE. Its chain stays empty.');
});

it('says that its open interest is old while the feed of it is away', async () => {
  const pushed = new Map<string, () => void>();
  const on = (channel: string, listener: () => void) => pushed.set(channel, listener);
  vi.stubGlobal('ipcBridge', { on, off: vi.fn(), send: vi.fn(), invoke: async () => undefined });
  const { stores } = await openPage(<StraddleTable {...chain} />);
  act(() => stores.orders.setOiFlag(true));
  const heads = () => screen.getAllByText(/^(Call|Put|Old) OI$/).map(({ textContent }) => textContent);
  expect(heads()).toEqual(['Call OI', 'Put OI']);
  act(() => pushed.get('onopen-serverws')?.());
  act(() => pushed.get('onClose-serverws')?.());
  expect(heads()).toEqual(['Old OI', 'Old OI']);
  act(() => pushed.get('onopen-serverws')?.());
  expect(heads()).toEqual(['Call OI', 'Put OI']);
});

it('moves no strike under the pointer, however far the market goes', async () => {
  const { stores } = await openPage(<StraddleTable {...chain} />);
  const moveTo = (atm: number) => act(() => stores.instruments.setAtmPrice(atm));
  const strikes = () => rows().map((row) => Number(row.querySelector('.strike')?.textContent));
  const { scrollBy } = Element.prototype;
  moveTo(24_500);
  fireEvent.pointerMove(rows()[0]!);
  vi.mocked(scrollBy).mockClear();
  moveTo(25_500);
  expect(strikes()).toEqual([24_400, 24_450, 24_500, 24_550, 24_600, 25_400, 25_450, 25_500, 25_550, 25_600]);
  fireEvent.pointerMove(document.body);
  await pass(999);
  expect(scrollBy).not.toHaveBeenCalled();
  await pass(1);
  expect(strikes()).toEqual([25_400, 25_450, 25_500, 25_550, 25_600]);
  expect(scrollBy).toHaveBeenCalled();
});

it('strangles stay where they are until the next refresh, by hand or by the clock', async () => {
  const settings = { is_auto_refresh_strangle: 1, auto_refresh_strangle_seconds: 3 };
  const { stores } = await openPage(<StrangleTable {...chain} />, { settings });
  const interval = () => screen.getByRole('button', { name: 'Refetch Current Strangles' });
  const firstCall = () => textOf(rows()[0])[1];
  const moveTo = (atm: number) => act(() => stores.instruments.setAtmPrice(atm));
  moveTo(24_500);
  moveTo(24_700);
  expect(firstCall()).toBe('24550');
  expect(interval().textContent).toBe('Interval 5');
  for (let second = 0; second < 4; second++) await pass(1000);
  expect([interval().textContent, firstCall()]).toEqual(['Interval 1', '24550']);
  await pass(1000);
  expect([interval().textContent, firstCall()]).toEqual(['Interval 5', '24750']);

  fireEvent.pointerMove(rows()[0]!);
  moveTo(24_800);
  for (let second = 0; second < 7; second++) await pass(1000);
  expect([interval().textContent, firstCall()]).toEqual(['Interval 1', '24750']);
  fireEvent.pointerMove(document.body);
  for (let second = 0; second < 2; second++) await pass(1000);
  expect([interval().textContent, firstCall()]).toEqual(['Interval 5', '24850']);

  moveTo(24_900);
  await pass(1000);
  fireEvent.click(interval());
  expect([interval().textContent, firstCall()]).toEqual(['Interval 5', '24950']);
  expect(screen.getByRole('progressbar')).toBeTruthy();
  await pass(500);
  expect(screen.queryByRole('progressbar')).toBeNull();
});
