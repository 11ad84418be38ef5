import Alert from '@mui/material/Alert';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import { type ChangeEvent, type SubmitEvent, useState } from 'react';
import type { UserProfile } from '../../model/user/records';
import { useUpsertProfile, useUserProfile } from '../../shell/account/page';
import { logInfo } from '../../shell/logging/page';
import { InputComponent, notifyFailure, useBusy } from '../../ui/page';
import { StateSelect } from '../signin/StateSelect';

const required = {
  first_name: 'First name is required',
  last_name: 'Last name is required',
  email: 'Email is required',
  phone_number: 'Phone number is required',
  state: 'State is required',
  city: 'City is required',
};

type Field = keyof typeof required;

const validateProfileForm = (profile: UserProfile): Partial<Record<Field, string>> =>
  Object.fromEntries(Object.entries(required).filter(([field]) => !profile[field as Field]));

interface ProfileFormProps {
  /** What the user has typed and not saved yet. */
  edits: UserProfile;
  setEdits: (edits: UserProfile) => void;
}

export const ProfileForm = ({ edits, setEdits }: ProfileFormProps) => {
  const { data: profile, isError, isFetching, refetch } = useUserProfile();
  const { mutateAsync: saveProfile } = useUpsertProfile();
  const [isBusy, run] = useBusy();
  const [errors, setErrors] = useState<Partial<Record<Field, string>>>({});
  const form = { ...profile?.data, ...edits };

  const textField = (name: Exclude<Field, 'state'>, label: string, placeholder: string) => ({
    name,
    label,
    placeholder,
    value: form[name] ?? '',
    errors,
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
      setEdits({ ...edits, [name]: target.value }),
  });

  const save = async () => {
    const { first_name, last_name, email, phone_number, state, city, gstNo } = form;
    const record = { first_name, last_name, email, phone_number, state, city, gstNo };
    try {
      await saveProfile(record);
    } catch (failure) {
      notifyFailure(failure, 'Profile Update failed. ');
      console.error('Error saving profile:', failure);
      return;
    }
    const { isSuccess } = await refetch();
    if (isSuccess) setEdits({});
    logInfo('User Action Update Profile', record);
  };
  const handleSubmit = (event: SubmitEvent) => {
    event.preventDefault();
    const found = validateProfileForm(form);
    setErrors(found);
    if (Object.keys(found).length === 0) void run(save);
  };

  if (isError && !profile) {
    return (
      <Alert
        severity="warning"
        action={
          <Button size="small" loading={isFetching} onClick={() => void refetch()}>
            Retry
          </Button>
        }
      >
        The profile cannot be loaded.
      </Alert>
    );
  }
  return (
    <Box
      component="form"
      noValidate
      onSubmit={handleSubmit}
      sx={{
        display: 'grid',
        gap: 2,
        gridTemplateColumns: { sm: '1fr 1fr' },
        alignItems: 'start',
        '& input:read-only': { color: 'text.secondary' },
      }}
    >
      <InputComponent
        {...textField('first_name', 'First Name', 'Enter your first name')}
        inputProps={{ autoFocus: true }}
      />
      <InputComponent {...textField('last_name', 'Last Name', 'Enter your last name')} />
      <InputComponent
        {...textField('email', 'Email Address', 'Enter your email address')}
        inputProps={{ readOnly: true }}
      />
      <InputComponent
        {...textField('phone_number', 'Phone Number', 'Enter your phone number')}
        InputProps={{ startAdornment: '+91' }}
        inputProps={{ readOnly: true }}
      />
      <StateSelect
        label="State"
        canBeEmptied
        value={Number(form.state) || ''}
        error={errors.state}
        onChange={(state) => setEdits({ ...edits, state })}
      />
      <InputComponent {...textField('city', 'City', 'Enter your city')} />
      <Button
        type="submit"
        variant="contained"
        loading={isBusy}
        sx={{ gridColumn: '1 / -1', justifySelf: 'center', minWidth: 160 }}
      >
        Save
      </Button>
    </Box>
  );
};
