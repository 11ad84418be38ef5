import RefreshIcon from '@mui/icons-material/Refresh';
import SettingsIcon from '@mui/icons-material/Settings';
import Button from '@mui/material/Button';
import CircularProgress from '@mui/material/CircularProgress';
import IconButton from '@mui/material/IconButton';
import Stack from '@mui/material/Stack';
import Tooltip from '@mui/material/Tooltip';
import { type Dispatch, memo } from 'react';
import { refreshPositionWindow } from './actions';
import type { WindowEvent } from './windowState';

export type WindowDialog = 'multipliers' | 'columns';

interface ToolbarProps {
  isReconciling: boolean;
  onReconcile: () => void;
  onOpen: (dialog: WindowDialog) => void;
  dispatch: Dispatch<WindowEvent>;
}

export const Toolbar = memo(({ isReconciling, onReconcile, onOpen, dispatch }: ToolbarProps) => (
  <Stack
    direction="row"
    sx={{
      flexWrap: 'wrap',
      gap: 1,
      marginLeft: 'auto',
      '& button': { height: 32 },
      '& .MuiIconButton-root': { width: 32 },
    }}
  >
    <Tooltip title="Manage Auto Multipliers for All Enabled Brokers" describeChild>
      <Button variant="outlined" color="secondary" onClick={() => onOpen('multipliers')}>
        Auto Multipliers
      </Button>
    </Tooltip>
    <Tooltip title="Customize Columns">
      <IconButton onClick={() => onOpen('columns')}>
        <SettingsIcon />
      </IconButton>
    </Tooltip>
    <Tooltip title="Reconcile Positions" describeChild>
      <Button variant="contained" aria-label="Reconcile" onClick={onReconcile} sx={{ width: 92 }}>
        {isReconciling ? <CircularProgress size={16} color="inherit" /> : 'Reconcile'}
      </Button>
    </Tooltip>
    <Button variant="outlined" onClick={() => dispatch({ is: 'allToggled', isExpanded: true })}>
      Expand All
    </Button>
    <Button variant="outlined" onClick={() => dispatch({ is: 'allToggled', isExpanded: false })}>
      Collapse All
    </Button>
    <IconButton aria-label="Refresh" onClick={refreshPositionWindow}>
      <RefreshIcon />
    </IconButton>
  </Stack>
));
