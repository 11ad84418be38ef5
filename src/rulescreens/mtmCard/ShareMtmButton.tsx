import Alert from '@mui/material/Alert';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Dialog from '@mui/material/Dialog';
import DialogActions from '@mui/material/DialogActions';
import DialogContent from '@mui/material/DialogContent';
import DialogTitle from '@mui/material/DialogTitle';
import IconButton from '@mui/material/IconButton';
import Paper from '@mui/material/Paper';
import { useTheme } from '@mui/material/styles';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useState } from 'react';
import { XIcon } from '../../content/page';
import { mtmKey } from '../../execution';
import { openInBrowser } from '../../ui/page';
import type { MtmSnapshot } from './shareMtmSnapshot';

const PasteHints = () => (
  <>
    <Paper variant="outlined" sx={{ p: 1.5 }}>
      <Typography color="success" sx={{ fontWeight: 'bold' }}>
        ✅ 5-Min MTM Graph Copied to Clipboard!
      </Typography>
      <Typography variant="body2" sx={{ mt: 0.5 }}>
        Your 5-minute candle MTM chart snapshot has been copied to your system clipboard.
      </Typography>
    </Paper>
    <Paper variant="outlined" sx={{ p: 1.5 }}>
      <Typography sx={{ fontWeight: 'bold' }}>📌 How to attach image in your post:</Typography>
      <Typography variant="body2" sx={{ mt: 0.5 }}>
        Inside the Twitter post box, press{' '}
        <Box component="kbd" sx={{ px: 0.75, border: 1, borderColor: 'divider', borderRadius: 0.5 }}>
          Ctrl + V
        </Box>{' '}
        (or Cmd + V) to paste the graph photo directly!
      </Typography>
    </Paper>
  </>
);

const ShareDialog = ({ address, isCopied, onClose }: MtmSnapshot & { onClose: () => void }) => {
  const goOn = () => {
    onClose();
    openInBrowser(address).catch((failure) => {
      console.error('The post could not be opened:', failure);
      enqueueSnackbar('The browser could not be opened.', { variant: 'error' });
    });
  };
  return (
    <Dialog open onClose={onClose} fullWidth maxWidth="xs">
      <DialogTitle>
        <XIcon sx={{ verticalAlign: -2 }} /> Share MTM Graph to X (Twitter)
      </DialogTitle>
      <DialogContent sx={{ display: 'grid', gap: 1.5 }}>
        {isCopied ? <PasteHints /> : <Alert severity="warning">The graph could not be copied.</Alert>}
      </DialogContent>
      <DialogActions>
        <Button onClick={onClose}>Cancel</Button>
        <Button variant="contained" startIcon={<XIcon />} onClick={goOn} autoFocus>
          Continue to Twitter
        </Button>
      </DialogActions>
    </Dialog>
  );
};

/** Shares the day of an account on the X network. */
export const ShareMtmButton = ({ accountId }: { accountId: number }) => {
  const cache = useQueryClient();
  const theme = useTheme();
  const [snapshot, setSnapshot] = useState<MtmSnapshot>();

  const share = async () => {
    const current = cache.getQueryData(mtmKey(accountId))?.data ?? 0;
    const { shareMtmSnapshot } = await import('./shareMtmSnapshot');
    setSnapshot(await shareMtmSnapshot(cache, { accountId, current, theme }));
  };
  return (
    <>
      <Tooltip title="Share PnL to X (Twitter)">
        <IconButton edge="end" onClick={share} sx={{ mr: 0, width: 20, height: 20 }}>
          <XIcon sx={{ fontSize: 15 }} />
        </IconButton>
      </Tooltip>
      {snapshot && <ShareDialog {...snapshot} onClose={() => setSnapshot(undefined)} />}
    </>
  );
};
