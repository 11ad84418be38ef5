// @vitest-environment jsdom
import { fireEvent, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useState } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { openPage } from '../../../dashboard/testing/openPage';
import { quoteKey } from '../../../marketdata';
import type { UserSettings } from '../../../model';
import { clearAllLocalStorageData } from '../../../model/page';
import { slTargetKey } from '../../../orderupdates';
import { positionOf } from '../../../rules/testing/positions';
import type { PositionGridRow, TableType } from '../../records';
import { buildPositionGridRows } from '../positionRows';
import { SLTargetInput } from './SLTargetInput';

vi.mock('../../../model/history/noticeHistory', () => ({ saveErrorNotification: vi.fn() }));
vi.mock('../../../model/instruments/instrumentFiles', () => {
  const contract = { expiry: '2026-08-18T14:30:00', LotSize: 65, FreezeQty: 1801 };
  return { getInstrumentData: async () => ({ indexContractExpirations: { NIFTY: [contract] } }) };
});

const ID = 24_500;

const Cell = ({ row, kind }: { row: PositionGridRow; kind: string }) => {
  const [drawing, setDrawing] = useState(0);
  return (
    <>
      <SLTargetInput key={drawing} data={row} colDef={{ field: kind }} />
      <button type="button" onClick={() => setDrawing(drawing + 1)}>
        Draw anew
      </button>
    </>
  );
};

const openCell = async (
  kind: 'sl' | 'target',
  tableType: TableType,
  { price = 100, settings = {} as UserSettings } = {},
) => {
  const position = positionOf(`NIFTY 18AUG2026 CE ${ID}`, tableType === 'Sold' ? -150 : 150);
  const [row] = buildPositionGridRows([position], tableType, false);
  const page = await openPage(<Cell row={row!} kind={kind} />, { settings });
  page.cache.setQueryData(quoteKey(ID), price);
  const key = slTargetKey(kind, ID);
  return {
    ...page,
    get field() {
      return screen.getByRole<HTMLInputElement>('textbox');
    },
    record: () => page.cache.getQueryData(key)?.data,
    writes: () => page.cache.getQueryState(key)?.dataUpdateCount ?? 0,
  };
};

let cell: Awaited<ReturnType<typeof openCell>>;
afterEach(() => {
  cell.close();
  clearAllLocalStorageData();
  vi.useRealTimers();
});

const tick = 'Price must be a multiple of 0.05';
test.each([
  ['sl', 'Sold', '100', 'SL value should be greater than current LTP'],
  ['sl', 'Sold', '100.05', 100.05],
  ['sl', 'Bought', '100', 'SL value should be less than current LTP'],
  ['sl', 'Bought', '99.95', 99.95],
  ['target', 'Sold', '100', 'Target value should be less than current LTP'],
  ['target', 'Bought', '100', 'Target value should be greater than current LTP'],
  ['target', 'Bought', '101.03', tick],
  ['target', 'Sold', '.5', 0.5],
] as const)('the %s of a %s position at 100 takes %s as %s', async (kind, tableType, typed, outcome) => {
  const user = userEvent.setup();
  cell = await openCell(kind, tableType);
  await user.click(cell.field);
  await user.keyboard(`${typed}{Enter}`);
  if (typeof outcome === 'string') {
    screen.getByText(outcome);
    expect([cell.field.value, cell.record()]).toEqual(['0', undefined]);
    return;
  }
  expect(cell.record()).toMatchObject({ value: outcome, isManual: true, qty: '1 E', slAnchorPrice: 100 });
  // The field has thereby lost the keyboard focus, and has not written a second time.
  expect([document.activeElement, cell.writes()]).toEqual([document.body, 1]);
});

test('what is typed after a refused level, or after a refused text, stands alone', async () => {
  const user = userEvent.setup();
  cell = await openCell('sl', 'Sold');
  await user.click(cell.field);
  await user.keyboard('120{Enter}');
  await user.click(cell.field);
  await user.keyboard('90{Enter}130{Enter}');
  expect(cell.record()?.value).toBe(130);
  await user.click(cell.field);
  await user.paste('1,400');
  await user.keyboard('140{Enter}');
  expect(cell.record()?.value).toBe(140);
});

test('commits when the field is left and when the typing has ended, but not what nobody typed', async () => {
  vi.useFakeTimers();
  cell = await openCell('sl', 'Sold');
  const type = (value: string) => fireEvent.change(cell.field, { target: { value } });
  fireEvent.blur(cell.field);
  type('1e3');
  expect([cell.field.value, cell.writes()]).toEqual(['0', 0]);

  type('120');
  fireEvent.keyDown(cell.field, { key: 'Escape' });
  vi.advanceTimersByTime(2500);
  expect([cell.field.value, cell.writes()]).toEqual(['0', 0]);

  type('120');
  fireEvent.blur(cell.field);
  expect(cell.record()?.value).toBe(120);
  type('130');
  vi.advanceTimersByTime(2499);
  expect(cell.record()?.value).toBe(120);
  vi.advanceTimersByTime(1);
  expect(cell.record()?.value).toBe(130);

  type('.');
  fireEvent.blur(cell.field);
  expect(cell.record()?.value).toBe(130);

  type('');
  fireEvent.blur(cell.field);
  expect(cell.record()).toEqual({ value: null, trailing: null, isManual: true, qty: '1 E' });
});

test('the action can be chosen before the price, and whole lots in place of a share', async () => {
  const user = userEvent.setup();
  cell = await openCell('sl', 'Sold', { settings: { sl_broker: 1 } });
  await user.click(screen.getByRole('button', { name: 'SL action' }));
  await user.click(screen.getByRole('menuitem', { name: 'Close2' }));
  expect(cell.record()).toEqual({ isManual: true, qty: '1 Close2' });

  await user.click(screen.getByRole('button', { name: 'SL quantity' }));
  const offered = screen.getAllByRole('menuitem').map(({ textContent }) => textContent);
  expect(offered).toEqual(['1', '9/10', '3/4', '1/2', '1/4', 'M', '65', '130']);
  await user.click(screen.getByRole('menuitem', { name: '130' }));

  await user.click(cell.field);
  await user.keyboard('120{Enter}');
  await user.click(screen.getByRole('button', { name: 'Click to Enable SL Trailing' }));
  screen.getByText('Broker SL cannot be set as trailing');
  expect(cell.record()).toMatchObject({ value: 120, trailing: false, qty: '130 Close2' });
});

test('a level that is cleared and typed anew acts as before, also in a cell that has been drawn anew', async () => {
  const user = userEvent.setup();
  cell = await openCell('sl', 'Sold');
  const drawAnew = () => user.click(screen.getByText('Draw anew'));
  const type = async (text: string) => {
    await user.click(cell.field);
    await user.keyboard(text);
  };
  await user.click(screen.getByRole('button', { name: 'SL action' }));
  await user.click(screen.getByRole('menuitem', { name: 'Away' }));
  await type('120{Enter}');
  await drawAnew();
  await type('0{Enter}');
  await drawAnew();
  await type('130{Enter}');
  expect(cell.record()).toMatchObject({ value: 130, qty: '1 Away1' });
});
