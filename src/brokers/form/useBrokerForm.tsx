import { useIsMutating } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useRef, useState } from 'react';
import type { BrokerAccount } from '../../model';
import { useAction } from '../../shell/account/page';
import { OtpDialog, TOTP_LENGTH, totpServers, useBusy } from '../../ui/page';
import { brokerLoginKey } from '../keys';
import type { BrokerForm, FormPlace, SaveAccount } from '../records';
import { reasonOf, UNKNOWN_FAILURE } from '../replies';
import { type FormErrors, validateBrokerForm } from './brokerFields';
import { CredentialFields } from './CredentialFields';
import { trimmed } from './formRecords';
import { useBrokerSave } from './useBrokerSave';

/** Called after a save that went through. By then the form of another account may be open. */
type AfterSave = (accounts: BrokerAccount[], isNextOpen: boolean) => void;

/** The credentials form: what is typed, its messages, and the way from "Save" to a saved account. */
export const useBrokerForm = (place: FormPlace, saveAccount: SaveAccount) => {
  const [form, setForm] = useState<BrokerForm>({});
  const [errors, setErrors] = useState<FormErrors>({});
  const [awaitingCode, setAwaitingCode] = useState<{ form: BrokerForm; afterSave: AfterSave }>();
  const [otp, setOtp] = useState('');
  /** Why the account was not saved, shown where the user can correct what he has typed, also beside the code. */
  const [refusal, setRefusal] = useState('');
  /** How often the form was opened. */
  const openings = useRef(0);
  const [isSaving, run] = useBusy();
  const { mutateAsync: logInAndSave } = useAction(brokerLoginKey, useBrokerSave(place, saveAccount));
  // A login window outlasts the drawer from which it was opened.
  const isBusy = useIsMutating({ mutationKey: brokerLoginKey }) > 0 || isSaving;

  const resetBrokerForm = (next: BrokerForm = {}) => {
    openings.current++;
    setForm(next);
    setErrors({});
    setRefusal('');
    setOtp('');
    setAwaitingCode(undefined);
  };

  const tellRefusal = (failure: unknown, isNextOpen: boolean): undefined => {
    const reason = reasonOf(failure) || UNKNOWN_FAILURE;
    enqueueSnackbar(reason, { variant: 'error' });
    if (!isNextOpen) setRefusal(reason);
  };

  const save = (checked: BrokerForm, afterSave: AfterSave, totp?: string) =>
    run(async () => {
      const opening = openings.current;
      const isNextOpen = () => openings.current !== opening;
      const accounts = await logInAndSave({ ...checked, ...(totp && { totp }) }).catch((failure) =>
        tellRefusal(failure, isNextOpen()),
      );
      setOtp('');
      if (!accounts) return;
      setAwaitingCode(undefined);
      afterSave(accounts, isNextOpen());
    });

  /** Saves the form, or answers what is wrong with it. The save may wait for the one-time code first. */
  const saveBrokerCredentials = (typed: BrokerForm, afterSave: AfterSave): string[] => {
    // The set-up page shows a key with the blanks with which it was pasted, and no broker takes them.
    const filled = trimmed(typed);
    const found = validateBrokerForm(filled, place);
    setErrors(found);
    const messages = Object.values(found) as string[];
    if (messages.length > 0) return messages;
    setRefusal('');
    if (totpServers.includes(filled.brokerServer ?? '')) setAwaitingCode({ form: filled, afterSave });
    else void save(filled, afterSave);
    return [];
  };

  const fields = (
    <CredentialFields place={place} form={form} errors={errors} refusal={refusal} onChange={setForm} />
  );
  const otpDialog = awaitingCode && (
    <OtpDialog
      open
      otp={otp}
      refusal={refusal}
      brokerServer={awaitingCode.form.brokerServer ?? ''}
      loading={isBusy}
      onChangeOtp={setOtp}
      onClose={() => setAwaitingCode(undefined)}
      onSubmit={() => otp.length === TOTP_LENGTH && void save(awaitingCode.form, awaitingCode.afterSave, otp)}
    />
  );
  return { form, fields, isBusy, resetBrokerForm, saveBrokerCredentials, otpDialog };
};
