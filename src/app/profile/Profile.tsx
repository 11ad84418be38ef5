import Button from '@mui/material/Button';
import Card from '@mui/material/Card';
import CardHeader from '@mui/material/CardHeader';
import { useEffect, useState } from 'react';
import type { UserProfile } from '../../model/user/records';
import { PasswordForm } from './PasswordForm';
import { ProfileForm } from './ProfileForm';
import { useUserProfile } from './useUserProfile';

/** The user's own data, and in its place, on a press of the button, the change of the password. */
export const Profile = () => {
  const [isPasswordView, setPasswordView] = useState(false);
  const { data: profile } = useUserProfile();
  const [edits, setEdits] = useState<UserProfile>({});
  // biome-ignore lint/correctness/useExhaustiveDependencies: what the account service says replaces what was typed.
  useEffect(() => setEdits({}), [profile]);

  return (
    <Card sx={{ m: 2 }}>
      <CardHeader
        title="Profile"
        slotProps={{ title: { component: 'h2', variant: 'h6' } }}
        action={
          <Button variant="outlined" onClick={() => setPasswordView(!isPasswordView)}>
            {isPasswordView ? 'Back' : 'Change Password'}
          </Button>
        }
      />
      {isPasswordView ? (
        <PasswordForm onChanged={() => setPasswordView(false)} />
      ) : (
        <ProfileForm edits={edits} setEdits={setEdits} />
      )}
    </Card>
  );
};
