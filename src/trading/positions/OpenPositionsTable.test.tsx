// @vitest-environment jsdom
import { act, fireEvent, waitFor } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { openPage } from '../../dashboard/testing/openPage';
import { positionsStoryKey } from '../../model';
import { positionOf } from '../../rules/testing/positions';
import type { PositionColumn } from './columns';
import { SoldPositionsTable } from './OpenPositionsTable';

vi.mock('../../model/instruments/instrumentFiles', () => ({
  getInstrumentData: async () => ({ indexContractExpirations: {} }),
}));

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
