// @vitest-environment jsdom
import { screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { closeSnackbar } from 'notistack';
import { afterEach, expect, it, vi } from 'vitest';
import { demoUsers, type FaultKind } from '../../../sandbox';
import { noop, primaryBrokerKey, storedAccessToken, storedEmail } from '../../model';
import { deleteMtmDatabase, getStoredValue, setLocalStorageData } from '../../model/page';
import { userDataKey } from '../../model/user/keys';
import { askAccountService } from '../../shell/account/page';
import { Profile } from '../profile/Profile';
import { EmailVerify } from './EmailVerify';
import { ForgotPasswordCard } from './ForgotPasswordCard';
import { RegisterForm } from './RegisterForm';
import { address, openAccountPage, press, sandbox, type } from './testing/accountPage';

vi.mock('../../model/page', async (original) =>
  (await import('./testing/withoutHistory')).withoutHistory(original),
);

afterEach(() => {
  vi.clearAllMocks();
  sandbox.faults.clear();
});

const [{ email, password }] = demoUsers as [(typeof demoUsers)[0]];
const typed = (label: string) => screen.getByLabelText<HTMLInputElement>(label).value;

const signIn = async () => {
  const { access_token } = await askAccountService('userLogin', { email, password });
  setLocalStorageData(storedAccessToken, access_token);
};

let signUps = 0;
const fillSignUp = async () => {
  await type('First Name*', 'Asha ');
  await type('Last Name*', 'Rao');
  await type('Phone Number*', '9800000001');
  await type('Password*', 'Trade@123');
  await type('Confirm Password*', 'Trade@123');
  await userEvent.click(screen.getByRole('combobox', { name: 'State*' }));
  await userEvent.click(screen.getByRole('option', { name: 'Delhi' }));
  await type('City*', 'Delhi');
};

it('signs a new user up, with the code of the friend who sent him', async () => {
  const cache = openAccountPage('/register?ref=FRIEND', <RegisterForm />);
  await fillSignUp();
  await type('Email Address*', ' New.User@Example.com');
  await press('Sign Up');
  await waitFor(() => expect(address()).toBe('/verify'));

  const user = sandbox.accountService.store.byEmail('new.user@example.com')!;
  expect(user.profile).toMatchObject({ first_name: 'Asha', state: 7, referral_code: 'FRIEND' });
  expect(sandbox.mails.at(-1)?.to).toBe('new.user@example.com');
  expect(getStoredValue(storedEmail)).toBe('new.user@example.com');
  expect(cache.getQueryData(primaryBrokerKey)).toMatchObject({ id: -1, isPaperTrade: true });
  expect(cache.getQueryData(userDataKey)?.data).toMatchObject({ isEmailVerified: 0 });
  expect(deleteMtmDatabase).toHaveBeenCalledOnce();
});

it('sends no sign-up that is not whole', async () => {
  openAccountPage('/register', <RegisterForm />);
  await press('Sign Up');
  expect(screen.getByText('Please select a state')).toBeTruthy();
  await type('City*', 'Pune');
  expect(screen.queryByText('City is required')).toBeNull();
  expect(deleteMtmDatabase).toHaveBeenCalledOnce();
});

it('keeps the keyboard in the fields while a password can be looked at', async () => {
  openAccountPage('/register', <RegisterForm />);
  screen.getByLabelText('Password*').focus();
  await userEvent.tab();
  const next = screen.getByLabelText('Confirm Password*');
  expect(document.activeElement).toBe(next);
  await press('Show confirm password');
  expect(document.activeElement).toBe(next);
});

it('does not say that a code is on its way when none went out', async () => {
  openAccountPage('/forget-password', <ForgotPasswordCard />);
  await type('Email Address*', 'nobody@pavona.test');
  await press('Send OTP');
  await screen.findByText(/^The verification code could not be sent to/);
  await press('Change Email');
  await type('Email Address*', email);
  await press('Send OTP');
  await screen.findByText(/A verification code has been sent to/);
});

/** Opens a screen and fills it in up to the press of its button. */
const screens = {
  'sign-up': {
    open: async () => {
      openAccountPage('/register', <RegisterForm />);
      await fillSignUp();
    },
    // After an answer that cannot be read the account may exist.
    submit: async () => {
      await type('Email Address*', `user${++signUps}@example.com`);
      await press('Sign Up');
    },
    request: 'register',
    notice: 'Registration failed. ',
    kept: ['First Name*', 'Asha '],
    isDone: () => address() === '/verify',
  },
  'verification of the e-mail': {
    open: async () => {
      await signIn();
      openAccountPage('/verify', <EmailVerify />);
      await screen.findByText(email);
      await press('Resend');
      await screen.findByText('OTP sent successfully');
      await userEvent.click(screen.getByLabelText(/character 1 /));
      await userEvent.paste(sandbox.mails.at(-1)!.text.match(/\d{6}/)![0]);
    },
    submit: () => press('Verify'),
    request: 'verify-otp',
    notice: '',
    kept: ['Verification code, character 6 of 6', expect.stringMatching(/\d/)],
    isDone: () => address() === '/',
  },
  'password reset': {
    open: async () => {
      openAccountPage('/forget-password', <ForgotPasswordCard />);
      await type('Email Address*', email);
    },
    submit: () => press('Send OTP'),
    request: 'send-emailOtp',
    notice: 'Send Email OTP failed. ',
    kept: ['Email Address*', email],
    isDone: () => screen.queryByText('Change Email') !== null,
  },
  profile: {
    open: async () => {
      await signIn();
      openAccountPage('/dashboard', <Profile />);
      await waitFor(() => expect(typed('City')).toBe('Mumbai'));
      await type('City', 'Thane');
    },
    submit: () => press('Save'),
    request: 'PUT /pavona/user/profile',
    notice: 'Profile Update failed. ',
    kept: ['City', 'Thane'],
    isDone: () => sandbox.accountService.store.byEmail(email)?.profile.city === 'Thane',
  },
  'change of the password': {
    open: async () => {
      await signIn();
      openAccountPage('/dashboard', <Profile />);
      await waitFor(() => expect(typed('First Name')).toBe('Paper'));
      await press('Change Password');
      await type('Old Password', password);
      await type('New Password', password);
    },
    submit: () => press('Change Password'),
    request: 'change-password',
    notice: '',
    kept: ['New Password', password],
    isDone: () => screen.queryByText('Password updated successfully') !== null,
  },
};

const faults: [FaultKind, string][] = [
  ['refuse', 'Refused by the sandbox'],
  ['dropRequest', 'The account service cannot be reached.'],
  ['garbage', 'The answer cannot be read.'],
];

it.each(Object.entries(screens))(
  'says why the %s fails, keeps what was typed and takes the next try',
  async (_, { open, submit, request, notice, kept: [field, value], isDone }) => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    // Some failures go on to the page's own log.
    process.on('unhandledRejection', noop);
    await open();
    for (const [kind, reason] of faults) {
      const end = sandbox.faults.set('pavona', { kind, on: request, status: 500 });
      await submit();
      await screen.findByText(notice + reason);
      expect(typed(field as string)).toEqual(value);
      closeSnackbar();
      end();
    }
    await submit();
    await waitFor(() => expect(isDone()).toBe(true));
    process.off('unhandledRejection', noop);
  },
);
