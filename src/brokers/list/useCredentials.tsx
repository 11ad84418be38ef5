import Close from '@mui/icons-material/Close';
import Alert from '@mui/material/Alert';
import Button from '@mui/material/Button';
import Dialog from '@mui/material/Dialog';
import DialogActions from '@mui/material/DialogActions';
import DialogContent from '@mui/material/DialogContent';
import DialogTitle from '@mui/material/DialogTitle';
import IconButton from '@mui/material/IconButton';
import { enqueueSnackbar } from 'notistack';
import { type SubmitEvent, useId, useState } from 'react';
import { useCreateBroker, useRefreshPrimaryBroker } from '../../execution/page';
import { isWebServer } from '../../gateway';
import { useLoginAgain } from '../../marketdata/page';
import { type BrokerAccount, BrokersAlias } from '../../model';
import { loadBrokerIntoForm } from '../form/formRecords';
import { notifySaved } from '../form/savedNotice';
import { useBrokerForm } from '../form/useBrokerForm';
import type { Watched } from '../form/useFailureWatch';
import { leavingText } from '../login/loginSteps';
import type { BrokerForm } from '../records';

/** The list's credentials form: shown to create or edit an account, hidden to log one in again. */
export const useCredentials = (watched: Watched) => {
  const titleId = useId();
  const formId = useId();
  const [mode, setMode] = useState<'Create' | 'Edit'>();
  const refreshPrimaryBroker = useRefreshPrimaryBroker();
  const logInForPrices = useLoginAgain();
  const { form, fields, isBusy, resetBrokerForm, saveBrokerCredentials, otpDialog } = useBrokerForm(
    'list',
    watched(useCreateBroker().mutateAsync),
  );
  const close = () => setMode(undefined);
  const leaving = leavingText(form.brokerServer);

  const takeOver = (accounts: BrokerAccount[], { brokerServer }: BrokerForm) => {
    const isOnlyAccount = accounts.length === 1;
    if (!isOnlyAccount || brokerServer === 'Upstox' || brokerServer === 'Zerodha') {
      if (refreshPrimaryBroker(accounts)?.brokerName === BrokersAlias.XTS) void logInForPrices();
      notifySaved(isWebServer(brokerServer) ? 'Saved' : 'Edited');
    }
    if (isOnlyAccount) location.reload();
  };

  const save = (event: SubmitEvent) => {
    event.preventDefault();
    saveBrokerCredentials(form, (accounts, isNextOpen) => {
      takeOver(accounts, form);
      if (!isNextOpen) close();
      if (mode === 'Edit') location.reload();
    });
  };

  const openForm = (account?: BrokerAccount) => {
    resetBrokerForm(account && loadBrokerIntoForm(account));
    setMode(account ? 'Edit' : 'Create');
  };

  const logInAgain = (account: BrokerAccount) => {
    const hidden = loadBrokerIntoForm(account);
    const messages = saveBrokerCredentials(hidden, (accounts) => takeOver(accounts, hidden));
    if (messages.length > 0)
      enqueueSnackbar(messages.map((text) => text.trim()).join(', '), { variant: 'error' });
  };

  const credentialDialogs = (
    <>
      {mode && (
        <Dialog
          open
          onClose={close}
          fullWidth
          aria-labelledby={titleId}
          slotProps={{
            paper: { sx: { maxWidth: 720 } },
          }}
        >
          <DialogTitle component="div" sx={{ display: 'flex', justifyContent: 'space-between' }}>
            <span id={titleId}>{mode} Broker</span>
            <IconButton aria-label="Close" edge="end" onClick={close}>
              <Close fontSize="small" />
            </IconButton>
          </DialogTitle>
          <DialogContent>
            <form id={formId} noValidate onSubmit={save}>
              {fields}
            </form>
            {leaving && (
              <Alert severity="warning" sx={{ mt: 2 }}>
                {leaving}
              </Alert>
            )}
          </DialogContent>
          <DialogActions>
            <Button type="submit" form={formId} variant="contained" loading={isBusy} sx={{ minWidth: 120 }}>
              Save
            </Button>
          </DialogActions>
        </Dialog>
      )}
      {otpDialog}
    </>
  );
  return { openForm, logInAgain, isLoggingIn: isBusy, credentialDialogs };
};
