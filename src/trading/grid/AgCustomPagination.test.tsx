// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import type { AgGridReact } from 'ag-grid-react';
import { createRef } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { AgCustomPagination } from './AgCustomPagination';
import { DataGrid } from './DataGrid';

afterEach(cleanup);

const open = (count: number) => {
  const grid = createRef<AgGridReact<{ id: number }>>();
  const rowData = Array.from({ length: count }, (_, id) => ({ id }));
  render(
    <>
      <AgCustomPagination gridRef={grid} themeMode="dark" isTop />
      <DataGrid
        ref={grid}
        rowData={rowData}
        idOf={({ id }) => String(id)}
        view={1}
        columnDefs={[{ field: 'id' }]}
        pagination
        paginationPageSize={100}
        paginationPageSizeSelector={false}
        suppressPaginationPanel
      />
    </>,
  );
};
const bar = () => screen.getByText('Page Size:', { exact: false }).parentElement?.textContent;
const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name });

it('shows where in the grid the page lies, and turns it', async () => {
  open(45);
  await vi.waitFor(() => expect(bar()).toContain('1 to 45 of 45'));
  fireEvent.mouseDown(screen.getByRole('combobox', { name: 'Page Size' }));
  fireEvent.click(screen.getByRole('option', { name: '20' }));
  await vi.waitFor(() => expect(bar()).toMatch(/1 to 20 of 45.*Page 1 of 3/));
  expect(button('Previous page').disabled).toBe(true);
  fireEvent.click(button('Next page'));
  await vi.waitFor(() => expect(bar()).toContain('21 to 40 of 45'));
  fireEvent.click(button('Last page'));
  await vi.waitFor(() => expect(bar()).toContain('41 to 45 of 45'));
  expect([button('Next page').disabled, button('First page').disabled]).toEqual([true, false]);
});

it('has nowhere to go in an empty grid', async () => {
  open(0);
  await vi.waitFor(() => expect(bar()).toContain('0 to 0 of 0'));
  for (const name of ['First page', 'Previous page', 'Next page', 'Last page']) {
    expect(button(name).disabled).toBe(true);
  }
});
