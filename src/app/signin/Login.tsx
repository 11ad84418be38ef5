import Alert from '@mui/material/Alert';
import Button from '@mui/material/Button';
import Checkbox from '@mui/material/Checkbox';
import FormControlLabel from '@mui/material/FormControlLabel';
import Link from '@mui/material/Link';
import Stack from '@mui/material/Stack';
import { enqueueSnackbar } from 'notistack';
import { type SubmitEvent, useState } from 'react';
import { Link as RouterLink } from 'react-router';
import { inDesktop } from '../../shell/bridge/page';
import { AccountFrame } from './AccountFrame';
import { LoginEmailField } from './LoginEmailField';
import { PasswordField } from './PasswordField';
import { isSameEmail, type SavedLogin } from './savedLogins';
import { useLogin } from './useLogin';
import { useReferral } from './useReferral';
import { useSavedLogins } from './useSavedLogins';

interface LoginErrors extends Record<string, string | undefined> {
  email?: string;
  password?: string;
}

const validateLoginForm = (email: string, password: string): LoginErrors => ({
  ...(!email.trim() && { email: 'Email is required' }),
  ...(!password.trim() && { password: 'Please enter your password' }),
});

export const Login = () => {
  const [email, setEmail] = useState('');
  const [password, setPassword] = useState('');
  const [isRemembered, setRemembered] = useState(false);
  const [errors, setErrors] = useState<LoginErrors>({});
  const { code, query } = useReferral();

  const fill = (login: SavedLogin) => {
    setEmail(login.email);
    setPassword(login.password);
    setRemembered(true);
    setErrors({});
  };
  const { savedLogins, remember, forget, remove } = useSavedLogins(fill);
  const { logIn, giveUp, isBusy, refusal, totpDialog } = useLogin((accepted) => {
    if (isRemembered) remember(accepted.email.trim(), accepted.password);
    else forget(accepted.email.trim());
  });

  const removeSavedLogin = async (login: SavedLogin) => {
    if (!(await remove(login.email))) return;
    if (isSameEmail(login.email, email)) {
      setEmail('');
      setPassword('');
      setRemembered(false);
    }
    enqueueSnackbar(`Removed saved credential for ${login.email}`, { variant: 'info' });
  };

  const handleLoginSubmit = (event: SubmitEvent) => {
    event.preventDefault();
    const found = validateLoginForm(email, password);
    setErrors(found);
    if (Object.keys(found).length === 0) void logIn({ email, password });
  };

  return (
    <AccountFrame title="Welcome Back to Pavona" subtitle="Enter your credentials to access your terminal">
      <Stack component="form" noValidate onSubmit={handleLoginSubmit} sx={{ gap: 2 }}>
        <LoginEmailField
          value={email}
          onChange={setEmail}
          errors={errors}
          savedLogins={savedLogins}
          onChoose={fill}
          onRemove={removeSavedLogin}
        />
        <PasswordField
          name="password"
          label="Password"
          isRequired
          placeholder="••••••••••••"
          value={password}
          errors={errors}
          onChange={({ target }) => setPassword(target.value)}
          inputProps={{ autoComplete: 'current-password' }}
        />
        <Stack direction="row" sx={{ alignItems: 'center', minHeight: 28 }}>
          {inDesktop() && (
            <FormControlLabel
              control={<Checkbox checked={isRemembered} onChange={(_, checked) => setRemembered(checked)} />}
              label="Remember Me"
            />
          )}
          <Link component={RouterLink} to="/forget-password" onClick={giveUp} sx={{ ml: 'auto' }}>
            Forgot?
          </Link>
        </Stack>
        {refusal && <Alert severity="error">{refusal}</Alert>}
        <Button type="submit" variant="contained" loading={isBusy}>
          Login now
        </Button>
        <Stack direction="row" sx={{ justifyContent: 'center', gap: 1 }}>
          Don't Have An Account?
          <Link
            component={RouterLink}
            to={{ pathname: '/register', search: query }}
            state={{ ref: code }}
            onClick={giveUp}
          >
            Sign Up
          </Link>
        </Stack>
      </Stack>
      {totpDialog}
    </AccountFrame>
  );
};
