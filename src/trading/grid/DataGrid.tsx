import { useTheme } from '@mui/material/styles';
import type { GridApi, PostSortRowsParams } from 'ag-grid-community';
import { AgGridReact, type AgGridReactProps } from 'ag-grid-react';
import { type Ref, useEffect, useRef, useState } from 'react';
import './modules';
import { gridThemeOf } from './themes';

const defaultColDef = { resizable: true };

interface DataGridProps<Row> extends AgGridReactProps<Row> {
  ref?: Ref<AgGridReact<Row>>;
  /** No row may move, as the pointer is over them: new ones come last, whatever the grid is sorted by. */
  isStill?: boolean;
}

/** A data grid of the trading screens: the page's look, as tall as its rows, nothing that moves by itself. */
export const DataGrid = <Row,>({ ref, isStill = false, ...options }: DataGridProps<Row>) => {
  const { palette } = useTheme();
  const grid = useRef<GridApi<Row>>(null);
  const holdsRows = useRef(false);
  // The same function for good: with a new one the grid would draw all its rows anew, also one that is being pressed.
  const [keepPlaces] = useState(() => ({ nodes }: PostSortRowsParams<Row>) => {
    if (!holdsRows.current) return;
    nodes.sort((one, other) => (one.rowIndex ?? nodes.length) - (other.rowIndex ?? nodes.length));
  });
  useEffect(() => {
    holdsRows.current = isStill;
    if (!isStill) grid.current?.refreshClientSideRowModel('sort');
  }, [isStill]);
  return (
    <AgGridReact<Row>
      ref={ref}
      theme={gridThemeOf(palette.mode)}
      domLayout="autoHeight"
      animateRows={false}
      suppressColumnMoveAnimation
      // It would give the keyboard to whatever row has the focused row's number after an update.
      suppressFocusAfterRefresh
      defaultColDef={defaultColDef}
      postSortRows={keepPlaces}
      {...options}
      onGridReady={(event) => {
        grid.current = event.api;
        options.onGridReady?.(event);
      }}
    />
  );
};
