import { useTheme } from '@mui/material/styles';
import type { IsFullWidthRowParams } from 'ag-grid-community';
import { AgGridReact, type AgGridReactProps } from 'ag-grid-react';
import { type Ref, useMemo, useRef, useState } from 'react';
import './modules';
import { usePointedAt } from '../../ui/page';
import {
  createPlaceKeeper,
  isGap,
  type RowIdOf,
  rowIdsOf,
  stepOverGaps,
  useGapsInReserve,
  type View,
} from './gaps';
import { gridThemeOf } from './themes';

const defaultColDef = { resizable: true };

const isGapRow = ({ rowNode }: IsFullWidthRowParams): boolean => isGap(rowNode);
const NoContent = () => null;

interface DataGridProps<Row> extends Omit<AgGridReactProps<Row>, 'getRowId'> {
  ref?: Ref<AgGridReact<Row>>;
  rowData: Row[];
  /** Has to be the same function in every render. */
  idOf: RowIdOf<Row>;
  /** When the view changes, the rows begin anew, in their own order and without gaps. */
  view: View;
  /** The cells trade at one press, so the rows also stand still while the pointer may be on its way to them. */
  isAimedFromAfar?: boolean;
}

/**
 * A data grid of the trading screens. It has the page's look, is as tall as its rows, and moves nothing by itself.
 * While the pointer is over the rows of any grid, each row stays in its place, and a row that has gone leaves a gap.
 */
export const DataGrid = <Row extends object>({
  ref,
  rowData,
  idOf,
  view,
  isAimedFromAfar,
  ...options
}: DataGridProps<Row>) => {
  const { palette } = useTheme();
  const pointed = useRef<Element>(undefined);
  const isStill = usePointedAt('.ag-row', { pointed, isAimedFromAfar });
  const rows = useGapsInReserve(rowData, idOf, { isStill, view });
  const getRowId = useMemo(() => rowIdsOf(idOf), [idOf]);
  const [keepPlaces] = useState(() => createPlaceKeeper(pointed));
  return (
    <AgGridReact<Row>
      ref={ref}
      theme={gridThemeOf(palette.mode)}
      domLayout="autoHeight"
      animateRows={false}
      suppressColumnMoveAnimation
      // After an update, the grid would give the focus to whatever row now has the number of the focused one.
      suppressFocusAfterRefresh
      defaultColDef={defaultColDef}
      {...options}
      rowData={rows}
      getRowId={getRowId}
      postSortRows={keepPlaces}
      alwaysPassFilter={isGap}
      navigateToNextCell={stepOverGaps}
      isFullWidthRow={isGapRow}
      fullWidthCellRenderer={NoContent}
    />
  );
};
