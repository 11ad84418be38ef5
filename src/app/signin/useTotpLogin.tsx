import { enqueueSnackbar } from 'notistack';
import { useState } from 'react';
import type { BrokerAccount } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { useAngleOneToken, useNirmalBangToken } from '../../shell/account/page';
import { notifyFailure, OtpDialog, TOTP_LENGTH, useBusy } from '../../ui/page';
import { EDIT_HINT } from './useWebLogin';

/**
 * Logs the primary account in at a broker that wants the code of the user's authenticator every time. Then logs in the
 * accounts that copy it, because the night has ended their sessions, too.
 */
export const useTotpLogin = (
  logInCopyingAccounts: (accounts: BrokerAccount[]) => Promise<void>,
  leaveFor: (address: string) => void,
) => {
  const { primaryBroker } = useInstrumentStoreContext();
  const { mutateAsync: openAngleOneSession } = useAngleOneToken();
  const { mutateAsync: openNirmalBangSession } = useNirmalBangToken();
  const [isOpen, setOpen] = useState(false);
  const [totp, setTotp] = useState('');
  const [refusal, setRefusal] = useState('');
  const [isBusy, run] = useBusy();

  const { brokerServer, masterId: brokerId } = primaryBroker;
  const openSession = brokerServer === 'AngleOne' ? openAngleOneSession : openNirmalBangSession;

  const submit = async () => {
    if (!brokerId) {
      enqueueSnackbar('Something went wrong!', { variant: 'error' });
      return;
    }
    try {
      const { brokercredentials } = await openSession({ totp, brokerId });
      if (!brokercredentials?.length) return;
      await logInCopyingAccounts(brokercredentials);
    } catch (failure) {
      setRefusal(notifyFailure(failure, 'Authentication failed. ') + EDIT_HINT);
      setTotp('');
      return;
    }
    enqueueSnackbar(
      'Authentication successful. Any other applications using this API have now been disconnected.',
      { variant: 'success' },
    );
    setOpen(false);
    leaveFor('/dashboard');
  };

  const dialog = isOpen && (
    <OtpDialog
      open
      otp={totp}
      refusal={refusal}
      brokerServer={brokerServer}
      loading={isBusy}
      onChangeOtp={setTotp}
      onClose={() => setOpen(false)}
      onSubmit={() => totp.length === TOTP_LENGTH && void run(submit)}
    />
  );
  const askForTotp = () => {
    setRefusal('');
    setOpen(true);
  };
  return { askForTotp, totpDialog: dialog, isLoggingInByCode: isBusy };
};
