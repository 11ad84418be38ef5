// @vitest-environment jsdom
import { act, cleanup, fireEvent, render } from '@testing-library/react';
import type { AgGridReact } from 'ag-grid-react';
import { createRef } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { DataGrid } from './DataGrid';
import { outOfSight } from './gaps';

interface Order {
  id: string;
  status: string;
  price: number;
}

const grid = createRef<AgGridReact<Order>>();
const columns = [
  { field: 'id' },
  { field: 'status', filter: 'agTextColumnFilter' },
  { field: 'price' },
] as const;
const idOf = ({ id }: Order) => id;

/** "A open 5" for each order. */
const pageOf = (orders: string[], view = 1) => {
  const rowData = orders.map((order) => {
    const [id, status, price] = order.split(' ');
    return { id: id!, status: status!, price: Number(price) };
  });
  return (
    <DataGrid<Order>
      ref={grid}
      rowData={rowData}
      columnDefs={[...columns]}
      idOf={idOf}
      view={view}
      isAimedFromAfar
    />
  );
};

/** The ids from the top, with "-" for an empty place. */
const shown = () =>
  [...document.querySelectorAll('.ag-row')]
    .sort((one, other) => Number(one.getAttribute('row-index')) - Number(other.getAttribute('row-index')))
    .map((row) => row.querySelector('[col-id=id]')?.textContent ?? '-')
    .join('');
const shows = (ids: string) => vi.waitFor(() => expect(shown()).toBe(ids));

let page: ReturnType<typeof render>;
const come = (...next: Parameters<typeof pageOf>) => act(() => page.rerender(pageOf(...next)));
const sortByPrice = () =>
  act(() => grid.current!.api.applyColumnState({ state: [{ colId: 'price', sort: 'desc' }] }));

beforeEach(async () => {
  page = render(pageOf(['A open 3', 'B open 2', 'C open 1', 'D filled 0']));
  await shows('ABCD');
});
afterEach(() => {
  vi.useRealTimers();
  outOfSight.clear();
  cleanup();
});

const pointAt = (element: Element) => fireEvent.pointerMove(element);

it('keeps the rows of a sorted and filtered grid in their places until the pointer has left for a second', async () => {
  sortByPrice();
  act(() =>
    grid.current!.api.setFilterModel({ status: { filterType: 'text', type: 'equals', filter: 'open' } }),
  );
  await shows('ABC');
  pointAt(document.querySelector('.ag-row')!);
  come(['A filled 3', 'B open 2', 'C open 7', 'D filled 0', 'E open 9']);
  await shows('-BCE');
  fireEvent.keyDown(document.body, { key: 'Shift' });
  come(['A open 3', 'C open 7', 'D open 0', 'E open 9']);
  await shows('A-CED');

  pointAt(document.body);
  come(['C open 7', 'D open 0', 'E open 9']);
  await shows('--CED');
  await shows('ECD');
});

it('moves no row while the pointer may be on its way there', async () => {
  vi.useFakeTimers({ shouldAdvanceTime: true });
  const comeNearer = () => pointAt(document.body);
  comeNearer();
  come(['A open 3', 'C open 1']);
  await shows('A-C-');
  vi.advanceTimersByTime(900);
  comeNearer();
  await act(() => vi.advanceTimersByTimeAsync(900));
  expect(shown()).toBe('A-C-');
  // Prices that change under a resting pointer cause an event as well.
  fireEvent.pointerOver(document.body);
  await act(() => vi.advanceTimersByTimeAsync(100));
  await shows('AC');
});

const rowOf = (id: string) =>
  [...document.querySelectorAll('.ag-row')].find((row) => row.textContent.startsWith(id))!;

it('gives what comes the place that has been empty for three seconds, but never the one under the pointer', async () => {
  vi.useFakeTimers({ shouldAdvanceTime: true });
  pointAt(rowOf('B'));
  come(['A open 3', 'C open 1']);
  await shows('A-C-');
  come(['A open 3', 'C open 1', 'E open 9']);
  await shows('A-C-E');
  vi.advanceTimersByTime(3000);
  come(['A open 3', 'C open 1', 'E open 9', 'F open 8', 'G open 7']);
  await shows('A-CFEG');
  come(['A open 3', 'B open 2', 'G open 7']);
  await shows('AB---G');
});

it('moves what the page has no room for into a place that nobody aims at any more', async () => {
  vi.useFakeTimers({ shouldAdvanceTime: true });
  pointAt(rowOf('B'));
  come(['B open 2', 'C open 1', 'D open 0', 'E open 9', 'F open 9']);
  await shows('-BCDEF');
  outOfSight.add('F');
  await act(() => vi.advanceTimersByTimeAsync(3000));
  await shows('FBCDE');
});

it('takes in no new order of prices when the pointer comes', async () => {
  sortByPrice();
  await shows('ABCD');
  grid.current!.api.getRowNode('D')!.data!.price = 9;
  pointAt(document.querySelector('.ag-row')!);
  come(['A open 3', 'B open 2', 'C open 1', 'D filled 9', 'E open 8']);
  await shows('ABCDE');
});

it('sorts at once when the trader asks for it', async () => {
  pointAt(document.querySelector('.ag-row')!);
  come(['A open 1', 'B open 2', 'C open 3']);
  await shows('ABC-');
  sortByPrice();
  await shows('CBA');
});

it('begins anew, without gaps and in its own order, when the trader chooses what he sees', async () => {
  pointAt(document.querySelector('.ag-row')!);
  come(['X open 1', 'C open 2', 'Y open 3', 'B open 4'], 2);
  await shows('XCYB');
  come(['C open 2', 'Y open 3', 'B open 4'], 2);
  await shows('-CYB');
});

it('steps over gaps with the arrow keys, where no key would trade', async () => {
  pointAt(document.querySelector('.ag-row')!);
  come(['A open 1', 'D open 4']);
  await shows('A--D');
  const press = (key: string) => act(() => fireEvent.keyDown(document.activeElement!, { key }));
  const focused = () => document.activeElement!.textContent;
  act(() => grid.current!.api.setFocusedCell(0, 'id'));
  await vi.waitFor(() => expect(focused()).toBe('A'));
  press('ArrowDown');
  expect(focused()).toBe('D');
  press('ArrowUp');
  expect(focused()).toBe('A');
  come(['A open 1']);
  await shows('A---');
  press('ArrowDown');
  expect(focused()).toBe('A');
});
