import { useIsMutating } from '@tanstack/react-query';
import { useState } from 'react';
import type { BrokerAccount } from '../../model';
import { useAction } from '../../shell/account/page';
import { OtpDialog, TOTP_LENGTH, totpServers, useBusy } from '../../ui/page';
import { brokerLoginKey } from '../keys';
import type { BrokerForm, FormPlace, SaveAccount } from '../records';
import { type FormErrors, validateBrokerForm } from './brokerFields';
import { useBrokerSave } from './useBrokerSave';

/** What follows a save that went through. */
type AfterSave = (accounts: BrokerAccount[]) => void;

/** The credentials form: what is typed, its messages, and the way from "Save" to a saved account. */
export const useBrokerForm = (place: FormPlace, saveAccount: SaveAccount) => {
  const [form, setForm] = useState<BrokerForm>({});
  const [errors, setErrors] = useState<FormErrors>({});
  const [awaitingCode, setAwaitingCode] = useState<{ form: BrokerForm; afterSave: AfterSave }>();
  const [otp, setOtp] = useState('');
  const [isSaving, run] = useBusy();
  const { mutateAsync: logInAndSave } = useAction(brokerLoginKey, useBrokerSave(place, saveAccount));
  // A login window outlasts the drawer from which it was opened.
  const isBusy = useIsMutating({ mutationKey: brokerLoginKey }) > 0 || isSaving;

  const resetBrokerForm = (next: BrokerForm = {}) => {
    setForm(next);
    setErrors({});
    setOtp('');
    setAwaitingCode(undefined);
  };

  const save = (checked: BrokerForm, afterSave: AfterSave, totp?: string) =>
    run(async () => {
      const accounts = await logInAndSave({ ...checked, ...(totp && { totp }) });
      if (!accounts) return;
      setOtp('');
      setAwaitingCode(undefined);
      afterSave(accounts);
    });

  /** Answers the messages of the check; without any the save is on its way, or waits for the one-time code. */
  const saveBrokerCredentials = (filled: BrokerForm, afterSave: AfterSave): string[] => {
    const found = validateBrokerForm(filled, place);
    setErrors(found);
    const messages = Object.values(found) as string[];
    if (messages.length > 0) return messages;
    if (totpServers.includes(filled.brokerServer ?? '')) setAwaitingCode({ form: filled, afterSave });
    else void save(filled, afterSave);
    return [];
  };

  const otpDialog = awaitingCode && (
    <OtpDialog
      open
      otp={otp}
      brokerServer={awaitingCode.form.brokerServer ?? ''}
      loading={isBusy}
      onChangeOtp={setOtp}
      onClose={() => setAwaitingCode(undefined)}
      onSubmit={() => otp.length === TOTP_LENGTH && void save(awaitingCode.form, awaitingCode.afterSave, otp)}
    />
  );
  return { form, setForm, errors, isBusy, resetBrokerForm, saveBrokerCredentials, otpDialog };
};
