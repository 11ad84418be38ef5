import Button from '@mui/material/Button';
import Card from '@mui/material/Card';
import CardHeader from '@mui/material/CardHeader';
import { useState } from 'react';
import { useWhenChanged } from '../../model/page';
import type { UserProfile } from '../../model/user/records';
import { useUserProfile } from '../../shell/account/page';
import { PasswordForm } from './PasswordForm';
import { ProfileForm } from './ProfileForm';

/** The user's own data. A press of the button puts the form for a new password in their place. */
export const Profile = () => {
  const [isPasswordView, setPasswordView] = useState(false);
  const { data: profile } = useUserProfile();
  const [edits, setEdits] = useState<UserProfile>({});
  // A new answer of the account service replaces what was typed.
  useWhenChanged([profile], () => setEdits({}));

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
