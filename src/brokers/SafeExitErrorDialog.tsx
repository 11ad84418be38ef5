import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Chip from '@mui/material/Chip';
import Dialog from '@mui/material/Dialog';
import DialogActions from '@mui/material/DialogActions';
import DialogContent from '@mui/material/DialogContent';
import Typography from '@mui/material/Typography';
import { useId } from 'react';
import type { FailedBrokerEntry } from '../execution';
import { accountLabel, type BrokerAccount } from '../model';
import { readable } from '../ui/page';

const nameOf = (account: BrokerAccount): string => accountLabel(account) || 'Unknown Broker';

const Tile = ({ caption, count }: { caption: string; count: number }) => (
  <Box sx={{ flex: 1, p: 1.5, border: 1, borderColor: 'divider', borderRadius: 1 }}>
    <Typography variant="caption" sx={{ color: 'text.secondary', textTransform: 'uppercase' }}>
      {caption}
    </Typography>
    <Typography variant="h6" component="p">
      {count}
    </Typography>
  </Box>
);

interface SafeExitErrorDialogProps {
  failedBrokers: readonly FailedBrokerEntry[];
  onRetry: (account: BrokerAccount) => void;
  onCancel: (account: BrokerAccount) => void;
}

const Explanation = ({ broker, details }: FailedBrokerEntry) =>
  details ? (
    <>
      <Typography variant="body2">
        <b>{nameOf(broker)}</b> failed to clear after 5 attempts. Manual intervention may be required.
      </Typography>
      <Box sx={{ display: 'flex', gap: 1 }}>
        <Tile caption="Remaining positions" count={details.positions} />
        <Tile caption="Pending PV orders" count={details.pendingOrders} />
      </Box>
    </>
  ) : (
    <Typography variant="body2">
      The exit of <b>{nameOf(broker)}</b> had not ended before the reload. The account may still hold
      positions, and gets no new ones until you decide.
    </Typography>
  );

/**
 * Asks what to do with the accounts that have not been cleared, one after another. The second click of a double click
 * falls on the question about the next account, and answers nothing. But whoever keeps pressing "Retry exit" means all of
 * them, and the browser counts on until he pauses.
 */
export const SafeExitErrorDialog = ({ failedBrokers, onRetry, onCancel }: SafeExitErrorDialogProps) => {
  const titleId = useId();
  const [first] = failedBrokers;
  if (!first) return null;
  const { broker, details } = first;
  const count = failedBrokers.length;
  return (
    <Dialog open fullWidth maxWidth="xs" role="alertdialog" aria-labelledby={titleId}>
      <Box
        sx={{
          display: 'flex',
          justifyContent: 'space-between',
          gap: 2,
          py: 2,
          px: 2.5,
          borderBottom: 1,
          borderColor: 'divider',
        }}
      >
        <Box sx={(theme) => ({ color: readable.error(theme.palette.mode) })}>
          <Typography id={titleId} component="h2" variant="subtitle1" sx={{ fontWeight: 600 }}>
            {details ? 'Exit timeout — broker unreachable' : 'Unfinished exit'}
          </Typography>
          <Typography variant="body2">
            {count} broker{count === 1 ? '' : 's'} pending resolution
          </Typography>
        </Box>
        <Chip size="small" label={`1 of ${count}`} />
      </Box>
      <DialogContent sx={{ display: 'flex', flexDirection: 'column', gap: 2, pt: 2 }}>
        <Explanation {...first} />
        <Typography variant="body2">
          "Retry exit" closes what is left and switches the account off. "Cancel" leaves its positions open
          and lets it copy again.
        </Typography>
      </DialogContent>
      <DialogActions>
        <Button onClick={({ detail }) => detail < 2 && onCancel(broker)}>Cancel</Button>
        <Button variant="contained" color="error" onClick={({ detail }) => detail !== 2 && onRetry(broker)}>
          Retry exit
        </Button>
      </DialogActions>
    </Dialog>
  );
};
