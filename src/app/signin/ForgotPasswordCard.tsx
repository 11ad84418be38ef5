import LockReset from '@mui/icons-material/LockReset';
import Button from '@mui/material/Button';
import Link from '@mui/material/Link';
import Stack from '@mui/material/Stack';
import { enqueueSnackbar } from 'notistack';
import { type ChangeEvent, type SubmitEvent, useState } from 'react';
import { Link as RouterLink, useNavigate } from 'react-router';
import { deployment } from '../../model';
import { useUpdatePassword, useVerifyOtp } from '../../shell/account/page';
import { logInfo } from '../../shell/logging/page';
import { CodeInput, InputComponent, notifyFailure, useBusy, useEmailCode } from '../../ui/page';
import { AccountFrame } from './AccountFrame';
import { CodeSentTo } from './CodeSentTo';
import { PasswordField } from './PasswordField';

type Step = 'email' | 'code' | 'password';

interface ResetForm {
  email: string;
  otp: string;
  password: string;
  confirmPassword: string;
}

type ResetErrors = { [Field in keyof ResetForm]?: string };

const titles: Record<Step, string> = {
  email: 'Forgot Password',
  code: 'Verify OTP',
  password: 'Set New Password',
};

const buttons: Record<Step, string> = { email: 'Send OTP', code: 'Verify OTP', password: 'Reset Password' };

/** Whether the step can be sent, and what is wrong with its fields. A missing code brings no message. */
const validateResetStep = (
  step: Step,
  { email, otp, password, confirmPassword }: ResetForm,
): { isValid: boolean; errors: ResetErrors } => {
  const errors: ResetErrors = {};
  if (step === 'email' && !email.trim()) errors.email = 'Email is required';
  if (step === 'password' && !password.trim()) errors.password = 'Password is required';
  if (step === 'password' && password !== confirmPassword) errors.confirmPassword = 'Passwords Must Match';
  const isCodeMissing = step === 'code' && !otp.trim();
  return { isValid: !isCodeMissing && Object.keys(errors).length === 0, errors };
};

/** Gives a new password to a user who proves the e-mail address with a code. */
export const ForgotPasswordCard = () => {
  const navigate = useNavigate();
  const { mutateAsync: verifyOtp } = useVerifyOtp();
  const { mutateAsync: updatePassword } = useUpdatePassword();
  const { sendCode } = useEmailCode();
  const [isBusy, run] = useBusy();
  const [step, setStep] = useState<Step>('email');
  const [form, setForm] = useState<ResetForm>({ email: '', otp: '', password: '', confirmPassword: '' });
  const [errors, setErrors] = useState<ResetErrors>({});
  const { email, otp, password } = form;

  const change = (field: keyof ResetForm, value: string) =>
    setForm((present) => ({ ...present, [field]: value }));
  const textField = (name: keyof ResetForm) => ({
    name,
    isRequired: true,
    value: form[name],
    errors,
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => change(name, target.value),
  });

  const submits: Record<Step, () => Promise<void>> = {
    email: async () => {
      await sendCode(email);
      setStep('code');
    },
    code: async () => {
      logInfo(`User Action Forgot Password Verify OTP ${email}`, { email });
      await verifyOtp({ email, otp });
      enqueueSnackbar('OTP verified successfully', { variant: 'success' });
      setStep('password');
    },
    password: async () => {
      await updatePassword({ email, otp, new_password: password });
      logInfo(`User Action Forgot Password Update Password ${email}`, { email });
      enqueueSnackbar('Password updated successfully', { variant: 'success' });
      navigate('/login');
    },
  };

  const handleForgotPasswordSubmit = (event: SubmitEvent) => {
    event.preventDefault();
    const { isValid, errors: found } = validateResetStep(step, form);
    setErrors(found);
    if (isValid) void run(() => submits[step]().catch((failure) => void notifyFailure(failure)));
  };

  const explanations = {
    email: 'Enter your registered email to receive a verification code.',
    code: (
      <>
        <CodeSentTo email={email} />{' '}
        <Link component="button" type="button" onClick={() => setStep('email')}>
          Change Email
        </Link>
      </>
    ),
    password: 'Enter your new password to reset your account access.',
  };

  return (
    <AccountFrame
      mark={<LockReset aria-hidden sx={{ fontSize: 48, color: 'text.secondary' }} />}
      title={titles[step]}
      subtitle={explanations[step]}
    >
      <Stack key={step} component="form" noValidate onSubmit={handleForgotPasswordSubmit} sx={{ gap: 2 }}>
        {step === 'email' && (
          <InputComponent
            {...textField('email')}
            label="Email Address"
            inputProps={{ autoFocus: true, autoComplete: 'username' }}
          />
        )}
        {step === 'code' && (
          <CodeInput label="Verification code" value={otp} onChange={(code) => change('otp', code)} />
        )}
        {step === 'password' && (
          <>
            <PasswordField
              {...textField('password')}
              label="Password"
              placeholder="Enter your password"
              inputProps={{ autoFocus: true, autoComplete: 'new-password' }}
            />
            <PasswordField
              {...textField('confirmPassword')}
              label="Confirm Password"
              placeholder="Enter your confirm password"
              inputProps={{ autoComplete: 'new-password' }}
            />
          </>
        )}
        <Button type="submit" variant="contained" loading={isBusy}>
          {buttons[step]}
        </Button>
        {step === 'code' && (
          <NoCode isBusy={isBusy} onResend={() => void run(() => sendCode(email, { saysSuccess: false }))} />
        )}
        <Stack direction="row" sx={{ justifyContent: 'center', gap: 1 }}>
          Remembered password, back to
          <Link component={RouterLink} to="/login">
            Sign In
          </Link>
        </Stack>
      </Stack>
    </AccountFrame>
  );
};

const NoCode = ({ isBusy, onResend }: { isBusy: boolean; onResend: () => void }) => {
  const { supportPhone } = deployment().app;
  return (
    <Stack sx={{ alignItems: 'center' }}>
      <span>
        Not receive email?{' '}
        <Link component="button" type="button" disabled={isBusy} onClick={onResend}>
          Resend
        </Link>
      </span>
      {supportPhone && <span>or Contact {supportPhone} for support</span>}
    </Stack>
  );
};
