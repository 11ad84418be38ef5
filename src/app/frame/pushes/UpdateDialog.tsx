import Dialog from '@mui/material/Dialog';
import DialogContent from '@mui/material/DialogContent';
import DialogTitle from '@mui/material/DialogTitle';
import LinearProgress from '@mui/material/LinearProgress';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import { useId } from 'react';
import type { UpdateProgressView } from './updateProgress';

/** Stays until the main process restarts the program with the update, or the update fails. */
export const UpdateDialog = ({ progress }: { progress: UpdateProgressView | null }) => {
  const titleId = useId();
  const { percent = 0, downloadSize = 0, downloadTotal = 0, downloadSpeed = 0 } = progress ?? {};
  return (
    <Dialog
      open={percent > 0}
      fullWidth
      aria-labelledby={titleId}
      slotProps={{ paper: { sx: { maxWidth: 480 } } }}
    >
      <DialogTitle id={titleId}>Downloading Update</DialogTitle>
      <DialogContent sx={{ display: 'flex', flexDirection: 'column', gap: 1, pb: 2.5 }}>
        <LinearProgress variant="determinate" value={Math.min(percent, 100)} aria-labelledby={titleId} />
        <Stack direction="row" sx={{ justifyContent: 'space-between' }}>
          <Typography variant="body2">
            <b>{percent}%</b>
          </Typography>
          {(downloadTotal > 0 || downloadSize > 0) && (
            <Typography variant="body2">
              {downloadSize} / {downloadTotal} MB
            </Typography>
          )}
        </Stack>
        <Stack direction="row" sx={{ justifyContent: 'space-between', color: 'text.secondary' }}>
          {downloadSpeed > 0 && <Typography variant="body2">Speed: {downloadSpeed} MB/s</Typography>}
          <Typography variant="body2">Time remaining: {progress?.timeRemaining}</Typography>
        </Stack>
      </DialogContent>
    </Dialog>
  );
};
