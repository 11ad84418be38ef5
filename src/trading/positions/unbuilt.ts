import type { GridApi } from 'ag-grid-community';
import type { PositionGridRow } from '../records';
import type { PositionColumn } from './columns';

interface ColumnManagementModalProps {
  open: boolean;
  onClose: () => void;
  columns: PositionColumn[];
  initialColumns: PositionColumn[];
  /** Gives both grids the new columns. */
  onSave: (columns: PositionColumn[]) => void;
  gridApi: GridApi<PositionGridRow> | null;
}

/** The dialog in which the user arranges the columns. Still to be built. */
export const ColumnManagementModal = (_: ColumnManagementModalProps) => null;
