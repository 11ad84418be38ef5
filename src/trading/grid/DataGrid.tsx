import { useTheme } from '@mui/material/styles';
import { AgGridReact, type AgGridReactProps } from 'ag-grid-react';
import type { Ref } from 'react';
import './modules';
import { gridThemeOf } from './themes';

const defaultColDef = { resizable: true };

interface DataGridProps<Row> extends AgGridReactProps<Row> {
  ref?: Ref<AgGridReact<Row>>;
}

/** A data grid of the trading screens: the page's look, as tall as its rows, nothing that moves by itself. */
export const DataGrid = <Row,>({ ref, ...options }: DataGridProps<Row>) => {
  const { palette } = useTheme();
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
      {...options}
    />
  );
};
