// @vitest-environment jsdom
import { act, fireEvent, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { openPage } from '../../dashboard/testing/openPage';
import { pause, positionsStoryKey } from '../../model';
import { positionOf } from '../../rules/testing/positions';
import type { PositionColumn } from './columns';
import { SoldPositionsTable } from './OpenPositionsTable';

vi.mock('../../model/instruments/instrumentFiles', () => {
  const contract = { expiry: '2026-08-18T14:30:00', LotSize: 65, FreezeQty: 1800 };
  return { getInstrumentData: async () => ({ indexContractExpirations: { NIFTY: [contract] } }) };
});
vi.mock('../../execution/page', async (original) => ({
  ...(await original<typeof import('../../execution/page')>()),
  useCustomBuy: () => ({ mutateAsync: async () => {} }),
}));
afterEach(() => {
  vi.restoreAllMocks();
});

const columns = [
  { field: 'strikePrice', headerName: 'Strike', minWidth: 70, hide: false },
] as PositionColumn[];

it('no row moves under the pointer: closed positions leave gaps, new ones come last', async () => {
  const table = <SoldPositionsTable columnDefs={columns} setSelected={vi.fn()} onFocus={vi.fn()} />;
  const { cache, close } = await openPage(table, { accounts: [{ id: 1, role: 'primary' }] });
  const hold = (...strikes: number[]) =>
    act(() => {
      const data = strikes.map((strike) => positionOf(`NIFTY 18AUG2026 CE ${strike}`, -65));
      cache.setQueryData(positionsStoryKey(1), { data });
    });
  const rows = () => [...document.querySelectorAll('.ag-row')];
  const shows = (...strikes: unknown[]) =>
    waitFor(() =>
      expect(rows().map((row) => row.querySelector('.ag-cell') && Number(row.textContent))).toEqual(strikes),
    );
  hold(24_600, 24_500, 24_400);
  await shows(24_600, 24_500, 24_400);
  fireEvent.pointerMove(rows()[1]!);
  hold(24_700, 24_500, 24_400);
  await shows(null, 24_500, 24_400, 24_700);
  fireEvent.keyDown(document.body, { key: 'Shift' });
  hold(24_700, 24_600, 24_400);
  await shows(24_600, null, 24_400, 24_700);
  fireEvent.pointerMove(document.body);
  await shows(24_700, 24_600, 24_400);
  close();
});

it.each([
  ['130', 0, '24600'],
  ['65', 0, undefined],
  ['130', 10_000, undefined],
])('the row above takes over after an exit of %s by key that closes it %d ms later: %s', async (...each) => {
  const [quantity, later, heir] = each;
  const table = <SoldPositionsTable columnDefs={columns} setSelected={vi.fn()} onFocus={vi.fn()} />;
  const { cache, close } = await openPage(table, { accounts: [{ id: 1, role: 'primary' }] });
  const hold = (...strikes: number[]) =>
    act(() => {
      const data = strikes.map((strike) => positionOf(`NIFTY 18AUG2026 CE ${strike}`, -130));
      cache.setQueryData(positionsStoryKey(1), { data });
    });
  hold(24_600, 24_500);
  const cell = await screen.findByText('24500');
  // The grid tells that it is ready only once it is drawn.
  await act(async () => cell.focus());
  fireEvent.keyDown(cell, { key: 'F1' });
  const field = screen.getByRole('spinbutton');
  fireEvent.change(field, { target: { value: quantity } });
  fireEvent.keyDown(field, { key: 'Enter' });
  await waitFor(() => expect(document.activeElement).toBe(cell));

  vi.spyOn(performance, 'now').mockReturnValue(performance.now() + later);
  hold(24_600);
  await waitFor(() => expect(cell.isConnected).toBe(false));
  await act(() => pause(50));
  expect(document.activeElement?.closest('.ag-cell')?.textContent).toBe(heir);
  close();
});

it('what is ticked at one account is not ticked at the next', async () => {
  const setSelected = vi.fn();
  const table = <SoldPositionsTable columnDefs={columns} setSelected={setSelected} onFocus={vi.fn()} />;
  const accounts = [{ id: 1, role: 'primary' }, { id: 2 }];
  const { cache, stores, close } = await openPage(table, { accounts });
  const position = positionOf('NIFTY 18AUG2026 CE 24500', -65);
  act(() => {
    for (const { id } of accounts) cache.setQueryData(positionsStoryKey(id), { data: [position] });
  });
  const show = (id: number) =>
    act(() => stores.instruments.setPositionBroker({ ...stores.instruments.primaryBroker, id }));
  show(2);
  await screen.findByText('24500');
  fireEvent.click(document.querySelector('.ag-row input[type=checkbox]')!);
  await waitFor(() => expect(setSelected).toHaveBeenLastCalledWith([position.tradingSymbol]));
  show(1);
  await waitFor(() => expect(setSelected).toHaveBeenLastCalledWith([]), { timeout: 5000 });
  close();
});
