import Button from '@mui/material/Button';
import Stack from '@mui/material/Stack';
import { enqueueSnackbar } from 'notistack';
import { type SubmitEvent, useState } from 'react';
import { useUpdatePassword, useUserProfile } from '../../shell/account/page';
import { logInfo } from '../../shell/logging/page';
import { notifyFailure, useBusy } from '../../ui/page';
import { PasswordField } from '../signin/PasswordField';
import { passwordComplaint } from '../signin/passwordRules';

interface PasswordErrors extends Record<string, string> {
  old_password: string;
  new_password: string;
}

const validatePasswordChange = (oldPassword: string, newPassword: string): PasswordErrors => ({
  old_password: oldPassword ? '' : 'Old password is required',
  new_password: newPassword ? passwordComplaint(newPassword, 'change') : 'New password is required',
});

export const PasswordForm = ({ onChanged }: { onChanged: () => void }) => {
  const { data: profile } = useUserProfile();
  const { mutateAsync: updatePassword } = useUpdatePassword();
  const [isBusy, run] = useBusy();
  const [old_password, setOldPassword] = useState('');
  const [new_password, setNewPassword] = useState('');
  const [errors, setErrors] = useState<PasswordErrors>({ old_password: '', new_password: '' });

  const submitPasswordChange = async () => {
    try {
      await updatePassword({ old_password, new_password, email: profile?.data.email ?? '' });
    } catch (failure) {
      notifyFailure(failure);
      return;
    }
    enqueueSnackbar('Password updated successfully', { variant: 'success' });
    logInfo('User Action Update Password');
    onChanged();
  };
  const handleSubmit = (event: SubmitEvent) => {
    event.preventDefault();
    const found = validatePasswordChange(old_password, new_password);
    setErrors(found);
    if (!found.old_password && !found.new_password) void run(submitPasswordChange);
  };

  return (
    <Stack component="form" noValidate onSubmit={handleSubmit} sx={{ gap: 2, alignItems: 'center' }}>
      <PasswordField
        name="old_password"
        label="Old Password"
        placeholder="Enter your old password"
        value={old_password}
        errors={errors}
        onChange={({ target }) => setOldPassword(target.value)}
        inputProps={{ autoFocus: true, autoComplete: 'current-password' }}
      />
      <PasswordField
        name="new_password"
        label="New Password"
        placeholder="Enter your new password"
        value={new_password}
        errors={errors}
        onChange={({ target }) => setNewPassword(target.value)}
        inputProps={{ autoComplete: 'new-password' }}
      />
      <Button type="submit" variant="contained" loading={isBusy} sx={{ minWidth: 160 }}>
        Change Password
      </Button>
    </Stack>
  );
};
