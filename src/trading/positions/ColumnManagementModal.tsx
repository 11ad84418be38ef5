import Close from '@mui/icons-material/Close';
import Button from '@mui/material/Button';
import Dialog from '@mui/material/Dialog';
import DialogActions from '@mui/material/DialogActions';
import DialogContent from '@mui/material/DialogContent';
import DialogTitle from '@mui/material/DialogTitle';
import IconButton from '@mui/material/IconButton';
import Typography from '@mui/material/Typography';
import { useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { userSettingsKey } from '../../model';
import { useWhenChanged } from '../../model/page';
import { useUpsertSettings } from '../../shell/account/page';
import { notifyFailure } from '../../ui/page';
import { ColumnList } from './ColumnList';
import type { PositionColumn } from './columns';

interface ColumnManagementModalProps {
  open: boolean;
  onClose: () => void;
  columns: PositionColumn[];
  initialColumns: PositionColumn[];
  /** Gives both grids the new columns; they arrange them themselves. */
  onSave: (columns: PositionColumn[]) => void;
}

const savedMembers = ['field', 'headerName', 'minWidth', 'hide', 'sort', 'sortIndex', 'pinned'] as const;

/** The layout as the settings keep it. Members without a value are left out. */
const layoutText = (columns: PositionColumn[]): string =>
  JSON.stringify(
    columns.map((column) =>
      Object.fromEntries(savedMembers.map((name) => [name, column[name] ?? undefined])),
    ),
  );

/** The dialog in which the user arranges the columns of the sold and the bought positions. */
export const ColumnManagementModal = ({
  open,
  onClose,
  columns,
  initialColumns,
  onSave,
}: ColumnManagementModalProps) => {
  const cache = useQueryClient();
  const { mutateAsync: upsertSettings, isPending } = useUpsertSettings();
  const [edited, setEdited] = useState(columns);
  useWhenChanged([open, columns], () => setEdited(columns));

  const persist = async (layout: string | null, failureText: string): Promise<boolean> => {
    try {
      cache.setQueryData(userSettingsKey, await upsertSettings({ positions_table_columns: layout }));
      return true;
    } catch (failure) {
      console.error(failureText, failure);
      notifyFailure(failure, 'Save Settings failed. ');
      return false;
    }
  };
  const saveColumnLayout = () => {
    void persist(layoutText(edited), 'Error saving columns:');
    onSave([...edited]);
    onClose();
  };
  const resetColumnLayout = async () => {
    if (!(await persist(null, 'Error resetting columns:'))) return;
    onSave([...initialColumns]);
    onClose();
  };

  return (
    <Dialog
      open={open}
      onClose={onClose}
      fullWidth
      maxWidth="xs"
      slotProps={{ paper: { sx: { overflow: 'visible' } } }}
    >
      <DialogTitle sx={{ pb: 0.5 }}>Customize Columns</DialogTitle>
      <IconButton
        edge="end"
        aria-label="Close"
        onClick={onClose}
        sx={{ position: 'absolute', top: 14, right: 28 }}
      >
        <Close />
      </IconButton>
      {/* A list whose rows can be dragged may have only one scrolling box around it. */}
      <DialogContent sx={{ pt: 0, pb: 1, overflow: 'visible' }}>
        <Typography variant="body2" sx={{ mb: 1.5, color: 'text.secondary' }}>
          Drag columns to reorder or toggle visibility with checkboxes
        </Typography>
        <ColumnList columns={edited} onChange={setEdited} />
      </DialogContent>
      <DialogActions>
        <Button variant="contained" disabled={isPending} onClick={saveColumnLayout}>
          Save Changes
        </Button>
        <Button variant="outlined" color="error" loading={isPending} onClick={resetColumnLayout}>
          Reset Changes
        </Button>
      </DialogActions>
    </Dialog>
  );
};
