import DialogContentText from '@mui/material/DialogContentText';
import FormControlLabel from '@mui/material/FormControlLabel';
import MenuItem from '@mui/material/MenuItem';
import Select from '@mui/material/Select';
import Switch from '@mui/material/Switch';
import TextField from '@mui/material/TextField';
import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useId, useRef, useState } from 'react';
import { accountLabel, type BrokerAccount, positionsStoryKey, takesPart } from '../../model';
import { mtmForLevels, shiftText, uncopiedText, useMtmData } from '../../rules/page';
import type { AccountChange } from '../../shell/account';
import { logInfo } from '../../shell/logging/page';
import { CommonDialog, InfoLabel, selectMenuProps, useBusy } from '../../ui/page';
import { changeOf, type FieldAction, prefill, refusalOf } from './accountFields';
import { MultiplierPanel } from './MultiplierPanel';

const MAX_SHIFT = 20;
const shifts = Array.from({ length: 2 * MAX_SHIFT + 1 }, (_, place) => place - MAX_SHIFT);
const shiftLabel = (shift: number): string =>
  shift === 0 ? 'On Strike' : `Strike +${shift < 0 ? 'ITM' : 'OTM'}${Math.abs(shift)}`;

const titles: Partial<Record<FieldAction, string>> = {
  CopyTo: 'Family Account Shift',
  'Third Party Lower Copy': 'Third Party Lower Qty (Family)',
  'Binary V4': 'Binary V4',
};

interface FieldProps {
  account: BrokerAccount;
  action: FieldAction;
  value: string;
  mtm: number | undefined;
  onChange: (value: string) => void;
  onEnter: () => void;
}

const Field = ({ account, action, value, mtm, onChange, onEnter }: FieldProps) => {
  const labelId = useId();
  const cache = useQueryClient();
  const numberField = useRef<HTMLInputElement>(null);
  // The dialog has given the focus to its button.
  useEffect(() => {
    numberField.current?.focus();
    numberField.current?.select();
  }, []);
  const select = { labelId, fullWidth: true, MenuProps: selectMenuProps };
  if (action === 'CopyTo') {
    return (
      <>
        <InfoLabel
          id={labelId}
          label="Family Account Shift"
          info="Sets the default strike offset used for the family account."
        />
        <Select {...select} value={value} onChange={({ target }) => onChange(target.value)}>
          {shifts.map((shift) => (
            <MenuItem key={shift} value={String(shift)}>
              {shiftLabel(shift)}
            </MenuItem>
          ))}
        </Select>
        {value !== prefill(account, action).value && (
          <DialogContentText sx={{ mt: 2 }}>{shiftText(cache, account)}</DialogContentText>
        )}
      </>
    );
  }
  if (action === 'Client Code') {
    const codes = account.client_code_list ?? [];
    return (
      <>
        <DialogContentText id={labelId} gutterBottom>
          Select Client Code:
        </DialogContentText>
        <Select
          {...select}
          displayEmpty
          value={codes.includes(value) ? value : ''}
          onChange={({ target }) => onChange(target.value)}
        >
          {codes.length === 0 && (
            <MenuItem value="" disabled>
              No client codes available
            </MenuItem>
          )}
          {codes.map((code) => (
            <MenuItem key={code} value={code}>
              {code}
            </MenuItem>
          ))}
        </Select>
      </>
    );
  }
  if (action === 'Binary V4' || action === 'Third Party Lower Copy') {
    const toggle = (
      <Switch checked={value === '1'} onChange={(_, checked) => onChange(checked ? '1' : '0')} />
    );
    return <FormControlLabel label={titles[action]} control={toggle} />;
  }
  const refusal = refusalOf(action, value, mtm);
  return (
    <>
      <DialogContentText sx={{ mb: 2 }}>Enter the {action} value:</DialogContentText>
      <TextField
        fullWidth
        inputRef={numberField}
        label={action}
        value={value}
        error={Boolean(refusal)}
        helperText={refusal}
        onChange={({ target }) => onChange(target.value)}
        onKeyDown={({ key }) => key === 'Enter' && onEnter()}
        slotProps={{ htmlInput: { inputMode: 'decimal' } }}
      />
    </>
  );
};

const logChange = (account: BrokerAccount, payload: AccountChange): void =>
  logInfo('User Action Change Broker Multiplier Broker List', {
    data: {
      id: account.id,
      interactiveUserId: account.interactiveUserId,
      multiplier: payload.multiplier,
      nifty_multiplier: payload.nifty_multiplier,
      sensex_multiplier: payload.sensex_multiplier,
      from_multiplier: account.multiplier,
      from_nifty_multiplier: account.nifty_multiplier,
      from_sensex_multiplier: account.sensex_multiplier,
      payload,
    },
  });

interface BrokerFieldDialogProps {
  account: BrokerAccount;
  accounts: BrokerAccount[];
  action: FieldAction;
  /** Answers whether the change is saved. */
  onSave: (change: AccountChange) => Promise<boolean>;
  onClose: () => void;
}

/** One setting of one account. */
export const BrokerFieldDialog = ({ account, accounts, action, onSave, onClose }: BrokerFieldDialogProps) => {
  const [values, setValues] = useState(() => prefill(account, action));
  const [isBusy, run] = useBusy();
  const cache = useQueryClient();
  // Nobody reads the positions of an account that is off. Its MTM never becomes known, so it counts as 0.
  const mtm = mtmForLevels(useMtmData(account.id).data) ?? (takesPart(account) ? undefined : 0);

  const change = changeOf(account.id, action, values, mtm);
  const held = cache.getQueryData(positionsStoryKey(account.id))?.data ?? [];

  const saveBrokerFieldUpdate = () => {
    if (!change || isBusy) return;
    void run(async () => {
      const isSaved = await onSave(change);
      if (isSaved) logChange(account, change);
      onClose();
      // Sessions and lines are opened with the client code and "Binary V4".
      if (isSaved && (action === 'Client Code' || action === 'Binary V4')) location.reload();
    });
  };

  const content =
    action === 'Multiplier' ? (
      <>
        <MultiplierPanel account={account} accounts={accounts} values={values} onChange={setValues} />
        <DialogContentText sx={{ mt: 2 }}>
          {change && uncopiedText([{ label: accountLabel(account), held, terms: change }])}
        </DialogContentText>
      </>
    ) : (
      <Field
        account={account}
        action={action}
        value={values.value}
        mtm={mtm}
        onChange={(value) => setValues({ ...values, value })}
        onEnter={saveBrokerFieldUpdate}
      />
    );
  return (
    <CommonDialog
      open
      maxWidth={action === 'Multiplier' ? 'sm' : 'xs'}
      title={titles[action] ?? `Set ${action}`}
      subject={accountLabel(account)}
      content={content}
      confirmLabel="Save"
      isPending={isBusy}
      onConfirm={saveBrokerFieldUpdate}
      onClose={onClose}
    />
  );
};
