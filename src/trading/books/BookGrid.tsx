import Box from '@mui/material/Box';
import { useTheme } from '@mui/material/styles';
import type { ColDef } from 'ag-grid-community';
import type { AgGridReact } from 'ag-grid-react';
import { useCallback, useMemo, useRef, useState } from 'react';
import { logError } from '../../shell/logging/page';
import { AgCustomPagination, PAGE_SIZES } from '../grid/AgCustomPagination';
import { DataGrid } from '../grid/DataGrid';

const copyCell = ({ event, value }: { event?: Event | null; value?: unknown }): void => {
  const { key, ctrlKey, metaKey } = event as KeyboardEvent;
  if (key.toLowerCase() !== 'c' || !(ctrlKey || metaKey)) return;
  // Text that the user has marked is copied by the browser itself.
  if (value === undefined || value === null || value === '' || String(getSelection())) return;
  navigator.clipboard
    .writeText(String(value))
    .catch((failure) => logError('A cell could not be copied', { failure }));
};

/**
 * Names every row, so that the grid keeps those that stay and draws only what has changed. A broker may use one
 * id twice: rows with the same name are numbered.
 */
const nameRows = <Row extends object>(
  rows: readonly Row[],
  nameOf: (row: Row) => unknown,
  names: WeakMap<Row, string>,
) => {
  const seen = new Map<unknown, number>();
  for (const row of rows) {
    const name = nameOf(row);
    const count = (seen.get(name) ?? 0) + 1;
    seen.set(name, count);
    names.set(row, `${name} ${count}`);
  }
};

interface BookGridProps<Row> {
  accountId: number;
  rows: Row[];
  columns: ColDef<Row>[];
  nameOf: (row: Row) => unknown;
}

/** The orders or the trades of an account, page by page. */
export const BookGrid = <Row extends object>({ accountId, rows, columns, nameOf }: BookGridProps<Row>) => {
  const { palette } = useTheme();
  const gridRef = useRef<AgGridReact<Row>>(null);
  const [names] = useState(() => new WeakMap<Row, string>());
  useMemo(() => nameRows(rows, nameOf, names), [rows, nameOf, names]);
  const idOf = useCallback((row: Row) => names.get(row)!, [names]);
  return (
    <Box sx={{ '& .number .ag-header-cell-label': { justifyContent: 'flex-end', pr: 0.5 } }}>
      <AgCustomPagination gridRef={gridRef} themeMode={palette.mode} isTop />
      <DataGrid<Row>
        ref={gridRef}
        rowData={rows}
        idOf={idOf}
        view={accountId}
        columnDefs={columns}
        pagination
        paginationPageSize={100}
        paginationPageSizeSelector={PAGE_SIZES}
        suppressPaginationPanel
        enableCellTextSelection
        tooltipShowDelay={0}
        onCellKeyDown={copyCell}
      />
    </Box>
  );
};
