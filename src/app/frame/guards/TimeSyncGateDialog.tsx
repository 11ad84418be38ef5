import Alert from '@mui/material/Alert';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Dialog from '@mui/material/Dialog';
import DialogActions from '@mui/material/DialogActions';
import DialogContent from '@mui/material/DialogContent';
import DialogTitle from '@mui/material/DialogTitle';
import Typography from '@mui/material/Typography';
import { useId } from 'react';
import type { SyncTimeResult } from '../../../shell';

/** 3725 seconds are "1h 2m 5s". */
export const formatDiff = (seconds: number): string => {
  const whole = Math.max(0, Math.floor(seconds));
  return `${Math.floor(whole / 3600)}h ${Math.floor((whole % 3600) / 60)}m ${whole % 60}s`;
};

interface TimeSyncGateDialogProps {
  open: boolean;
  diffSeconds?: number;
  rechecking: boolean;
  autoFixing: boolean;
  autoFixResult?: SyncTimeResult;
  onOpenTimeSettings: () => void;
  onRecheck: () => void;
  /** Absent where the program may not set the clock. */
  onAutoFix?: () => void;
}

/** The user cannot close this dialog. It closes as soon as a check passes. */
export const TimeSyncGateDialog = ({
  open,
  diffSeconds,
  rechecking,
  autoFixing,
  autoFixResult,
  onOpenTimeSettings,
  onRecheck,
  onAutoFix,
}: TimeSyncGateDialogProps) => {
  const titleId = useId();
  return (
    <Dialog open={open} fullWidth maxWidth="sm" aria-labelledby={titleId}>
      <DialogTitle id={titleId}>System time is not synced</DialogTitle>
      <DialogContent sx={{ display: 'flex', flexDirection: 'column', gap: 1.5 }}>
        <Typography>
          Pavona needs correct system time to work reliably. Please sync your PC clock and then click{' '}
          <b>Re-check</b>.
        </Typography>
        {Number.isFinite(diffSeconds) && (
          <Typography>
            Current difference: <b>{formatDiff(diffSeconds!)}</b>
          </Typography>
        )}
        {autoFixResult && <AutoFixNotice {...autoFixResult} />}
        <Typography component="h3" variant="subtitle2">
          How to sync time (Windows 10/11)
        </Typography>
        <Box component="ol" sx={{ m: 0, pl: 2.5, typography: 'body2', '& li': { mb: 0.5 } }}>
          <li>
            Open <b>Settings</b> → <b>Time & language</b> → <b>Date & time</b>
          </li>
          <li>
            Turn on <b>Set time automatically</b> and <b>Set time zone automatically</b>
          </li>
          <li>
            Ensure time zone is <b>(UTC+05:30) Chennai, Kolkata, Mumbai, New Delhi</b>
          </li>
          <li>
            Click <b>Sync now</b>
          </li>
          <li>
            Come back to Pavona and press <b>Re-check</b>
          </li>
        </Box>
      </DialogContent>
      <DialogActions>
        {onAutoFix && (
          <Button loading={autoFixing} onClick={onAutoFix}>
            Auto-fix (Admin)
          </Button>
        )}
        <Button variant="outlined" onClick={onOpenTimeSettings}>
          Open Time Settings
        </Button>
        <Button variant="contained" loading={rechecking} onClick={onRecheck}>
          Re-check
        </Button>
      </DialogActions>
    </Dialog>
  );
};

const AutoFixNotice = ({ ok, message }: SyncTimeResult) => (
  <Alert severity={ok ? 'success' : 'warning'}>
    {message || (ok ? 'Updated. Please re-check.' : 'Could not auto-fix.')}
  </Alert>
);
