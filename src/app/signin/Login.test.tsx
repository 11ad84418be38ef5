// @vitest-environment jsdom
import { cleanup, screen, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { demoUsers, type FaultKind, oneTimeCode, type TradingAccount } from '../../../sandbox';
import { storedKambalaLogin, storedPendingLogin } from '../../brokers/storedKeys';
import { isBeingLoggedIn } from '../../execution/page';
import { fetchInteractiveLogin } from '../../gateway';
import {
  type BrokerAccount,
  brokerAccountsKey,
  primaryBrokerKey,
  storedAccessToken,
  storedEmail,
} from '../../model';
import { deleteMtmDatabase, getStoredValue, setLocalStorageData } from '../../model/page';
import { userSettingsKey } from '../../model/user/keys';
import { storedMtmSlTarget } from '../../rules';
import type { BrokerLoginRequest } from '../../shell';
import { accountService } from '../../shell/account';
import { openDesktop } from '../testing/desktop';
import { answerWithoutSettings } from '../testing/withoutSettings';
import { Login } from './Login';
import { address, notices, openAccountPage, press, sandbox, type } from './testing/accountPage';

vi.mock('../../model/page', async (original) =>
  (await import('./testing/withoutHistory')).withoutHistory(original),
);

const [paperTrader, familyTrader] = demoUsers as [(typeof demoUsers)[0], (typeof demoUsers)[0]];
const reload = vi.fn();
const assign = vi.fn();

beforeEach(() => {
  vi.clearAllMocks();
  vi.stubGlobal('location', { ...location, reload, assign });
  setLocalStorageData(storedMtmSlTarget('SL'), 'old');
});
afterEach(() => void vi.unstubAllGlobals());

const open = (path = '/login') => openAccountPage(path, <Login />);
const logIn = async ({ email, password } = paperTrader) => {
  await type('Email*', email);
  await type('Password*', password);
  await press('Login now');
};
const ends = () => waitFor(() => expect(deleteMtmDatabase).toHaveBeenCalledOnce());
const userOf = ({ email }: { email: string }) => sandbox.accountService.store.byEmail(email)!;

it('signs a user without a broker in on paper', async () => {
  const cache = open();
  await logIn();
  await waitFor(() => expect(address()).toBe('/dashboard'));
  expect(notices()).toEqual([expect.stringContaining('Authentication successful.')]);
  expect(cache.getQueryData(primaryBrokerKey)).toMatchObject({ id: -1, brokerName: 'PaperTrade' });
  expect(getStoredValue(storedEmail)).toBe(paperTrader.email);
  expect(getStoredValue(storedMtmSlTarget('SL'))).toBeNull();
  await ends();
});

it('leads a user whose e-mail is not verified to the code first', async () => {
  const { id, profile } = userOf(paperTrader);
  sandbox.accountService.store.save({ id, profile: { ...profile, isEmailVerified: 0 } });
  open();
  await logIn();
  await waitFor(() => expect(address()).toBe('/verify'));
  expect(sandbox.mails.at(-1)?.to).toBe(paperTrader.email);
  expect(getStoredValue(storedMtmSlTarget('SL'))).toBe('old');
  sandbox.accountService.store.save({ id, profile });
});

it('opens the sessions of the copying accounts, whoever of them cannot log in', async () => {
  sandbox.faults.set('xts', { kind: 'refuse', times: 1 });
  const cache = open();
  await logIn(familyTrader);
  await waitFor(() => expect(address()).toBe('/dashboard'));
  expect(notices()).toEqual([]);
  expect(cache.getQueryData(primaryBrokerKey)).toMatchObject({ tag: 'Primary', masterId: 1 });
  expect(cache.getQueryData(brokerAccountsKey)?.data).toHaveLength(10);
});

it('leaves an account whose broker is slow to the page that it opens', async () => {
  sandbox.faults.set('kotak', { kind: 'late', on: 'tradeApiValidate', times: 1, delay: 5000 });
  const cache = open();
  await logIn(familyTrader);
  await waitFor(() => expect(address()).toBe('/dashboard'), { timeout: 4500 });
  expect(cache.getQueryData(brokerAccountsKey)?.data.filter(isBeingLoggedIn)).toMatchObject([
    { brokerName: 'Kotak' },
  ]);
});

it('leads on with the new sessions while the account service cannot save them', async () => {
  sandbox.faults.set('pavona', { kind: 'refuse', on: 'upsert-multiple', status: 500 });
  const cache = open();
  await logIn(familyTrader);
  await waitFor(() => expect(address()).toBe('/dashboard'), { timeout: 4500 });
  const primary = cache.getQueryData(primaryBrokerKey)!;
  const session = sandbox.exchange.tradingSession(sandbox.exchange.account(primary.client_code!));
  expect(session?.token).toBe(primary.token!.interactive_token);
});

it.each<[FaultKind | 'wrong password', string]>([
  ['wrong password', 'Invalid email or password'],
  ['refuse', 'Refused by the sandbox'],
  ['dropRequest', 'The account service cannot be reached.'],
  ['garbage', 'The answer cannot be read.'],
])('says why a login fails (%s), and takes the next try', async (kind, reason) => {
  open();
  const isWrong = kind === 'wrong password';
  if (!isWrong) sandbox.faults.set('pavona', { kind, on: 'login', status: 500 });
  await logIn({ ...paperTrader, ...(isWrong && { password: 'guess' }) });
  await waitFor(() => expect(notices()[0]).toContain(`Authentication failed. ${reason}`));
  expect(screen.getByLabelText<HTMLInputElement>('Email*').value).toBe(paperTrader.email);
  await ends();

  sandbox.faults.clear();
  await type('Password*', paperTrader.password);
  await press('Login now');
  await waitFor(() => expect(address()).toBe('/dashboard'));
});

it('signs nobody in without his settings, which say whether he trades on paper', async () => {
  const wire = answerWithoutSettings();
  const end = sandbox.faults.set('pavona', { kind: 'refuse', on: 'getSetting', status: 403 });
  const cache = open();
  await logIn();
  await waitFor(() => expect(notices()[0]).toContain('Your settings could not be loaded.'));
  expect(getStoredValue(storedAccessToken)).toBeNull();
  end();
  await press('Login now');
  await waitFor(() => expect(address()).toBe('/dashboard'));
  expect(cache.getQueryData(userSettingsKey)).toMatchObject({ isPaperMode: 1 });
  wire.mockRestore();
});

it('takes the focus when the message box is closed behind which it was drawn', () => {
  const box = document.createElement('dialog');
  box.open = true;
  document.body.append(box);
  open();
  const email = screen.getByLabelText('Email*');
  email.blur();
  box.dispatchEvent(new Event('close'));
  expect(document.activeElement).toBe(email);
  box.remove();
});

it('sends nothing while a field is empty', async () => {
  open();
  await logIn({ ...paperTrader, email: ' ', password: ' ' });
  expect(screen.getByText('Email is required')).toBeTruthy();
  expect(screen.getByText('Please enter your password')).toBeTruthy();
  expect(deleteMtmDatabase).not.toHaveBeenCalled();
});

it('hands a referral code on to the sign-up', () => {
  open('/login?referral=FRIEND');
  expect(screen.getByRole('link', { name: 'Sign Up' }).getAttribute('href')).toBe(
    '/register?referral=FRIEND',
  );
  cleanup();
  open();
  expect(screen.getByRole('link', { name: 'Sign Up' }).getAttribute('href')).toBe('/register?ref=FRIEND');
});

describe('in the desktop program', () => {
  let desktop: ReturnType<typeof openDesktop>;
  afterEach(() => desktop.close());

  describe('saved logins', () => {
    const commands = () =>
      desktop.invoke.mock.calls.flatMap(([channel, command]) =>
        channel === 'pavona-saved' ? [command] : [],
      );
    const emailField = () => screen.getByLabelText<HTMLInputElement>('Email*');
    const rows = () => screen.queryAllByRole('option').map(({ textContent }) => textContent);

    const openWith = async (file: unknown) => {
      desktop = openDesktop({
        ...accountService,
        'get-pavona-saved': () => file,
        'pavona-saved': () => true,
      });
      open();
      if (file) await waitFor(() => expect(emailField().value).toBe(paperTrader.email));
    };

    it('fill the form, by keys as well, and can be removed', async () => {
      await openWith(demoUsers);
      expect(screen.getByRole<HTMLInputElement>('checkbox').checked).toBe(true);
      await type('Email*', 'none of them');
      expect(rows()).toEqual([]);
      await press('Saved logins autofill');
      expect(rows()).toHaveLength(2);
      expect(screen.getByText('2 matches')).toBeTruthy();

      await userEvent.keyboard('{ArrowDown}{ArrowDown}{Enter}');
      expect(emailField().value).toBe(familyTrader.email);
      expect(screen.getByLabelText<HTMLInputElement>('Password*').value).toBe(familyTrader.password);
      expect(rows()).toEqual([]);

      await userEvent.click(emailField());
      await press('Remove saved account');
      await waitFor(() => expect(emailField().value).toBe(''));
      expect(screen.getByRole<HTMLInputElement>('checkbox').checked).toBe(false);
      expect(commands()).toEqual([{ action: 'delete', email: familyTrader.email }]);
      expect(notices()[0]).toContain(`Removed saved credential for ${familyTrader.email}`);
    });

    it('are kept or forgotten with the next login', async () => {
      await openWith(null);
      expect(screen.queryByRole('button', { name: 'Saved logins autofill' })).toBeNull();
      await press('Remember Me', 'checkbox');
      await logIn();
      await ends();
      expect(commands()).toEqual([{ action: 'save', email: paperTrader.email, data: expect.any(String) }]);
      expect(JSON.stringify(commands())).not.toContain(paperTrader.password);

      cleanup();
      await openWith(demoUsers);
      await press('Remember Me', 'checkbox');
      await press('Login now');
      await waitFor(() => expect(commands()).toEqual([{ action: 'delete', email: paperTrader.email }]));
    });
  });

  describe('with a primary account that only the user can log in', () => {
    const makePrimary = (brokerServer: string, changes: Partial<BrokerAccount> = {}) => {
      const user = userOf(familyTrader);
      const accounts = user.accounts.map((account) => ({
        ...account,
        ...(account.brokerServer === brokerServer ? { ...changes, role: 'primary' } : { role: 'secondary' }),
      }));
      sandbox.accountService.store.save({ id: user.id, accounts });
      return accounts.find(({ role }) => role === 'primary')!;
    };
    const present = (id: number) => userOf(familyTrader).accounts.find((account) => account.id === id)!;

    /** Fills the broker's form in, as its window does. */
    const signInAtBroker = async (request: string | BrokerLoginRequest) => {
      const { url, userId, password } = request as BrokerLoginRequest;
      const body = new URLSearchParams({ user_id: userId!, password: password!, otp: oneTimeCode(client!) });
      const reply = await fetch(url, { method: 'POST', body, redirect: 'manual' });
      return { url: reply.headers.get('location') ?? '' };
    };
    let client: TradingAccount | undefined;

    const openWith = (logInAtBroker: typeof signInAtBroker) => {
      desktop = openDesktop({ ...accountService, fetchInteractiveLogin, redirectToTsBrowser: logInAtBroker });
      return open();
    };

    it.each(['Zerodha', 'Upstox', 'Kambala'])('takes the code of the %s window', async (brokerServer) => {
      const account = makePrimary(brokerServer);
      client = sandbox.exchange.accounts.get(account.client_code!);
      const { id, settings } = userOf(familyTrader);
      sandbox.accountService.store.save({ id, settings: { ...settings, isPaperMode: 1 } });
      openWith(signInAtBroker);
      await logIn(familyTrader);
      await ends();
      expect(notices()).toEqual([expect.stringContaining('Authentication successful.')]);
      expect(reload).toHaveBeenCalledOnce();
      expect(present(account.id).token?.interactive_token).not.toBe(account.token?.interactive_token);
      expect(present(account.id)).not.toHaveProperty('isPaperTrade');
      sandbox.accountService.store.save({ id, settings });
    });

    it.each([
      ['User closed login window', null],
      ['Failed to load URL: ERR_NAME_NOT_RESOLVED', 'Failed to load URL: ERR_NAME_NOT_RESOLVED'],
    ])('stays on the login when the window ends with "%s"', async (reason, notice) => {
      makePrimary('Zerodha');
      openWith(async () => {
        throw new Error(`Error invoking remote method 'redirectToTsBrowser': Error: ${reason}`);
      });
      await logIn(familyTrader);
      await ends();
      // The notice in the form stays.
      expect(notices()).toEqual(notice ? [notice, expect.stringMatching(`^${notice}`)] : []);
      expect(reload).not.toHaveBeenCalled();
      await waitFor(() =>
        expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Login now' }).disabled).toBe(false),
      );
      await press('Forgot?', 'link');
      expect(getStoredValue(storedAccessToken)).toBeNull();
    });

    it('leads on a trader whose secret has changed at the broker', async () => {
      const { id, accounts } = userOf(familyTrader);
      const account = makePrimary('Zerodha', { InteractiveSecretKey: 'old' });
      client = sandbox.exchange.accounts.get(account.client_code!);
      openWith(signInAtBroker);
      await logIn(familyTrader);
      await screen.findByText(/^Token is invalid.*press Ctrl \+ R/);
      sandbox.accountService.store.save({ id, accounts });
    });

    it('asks for the code of an AngelOne account’s authenticator, and opens the sessions of those that copy it', async () => {
      const account = makePrimary('AngleOne');
      const copying = userOf(familyTrader).accounts.find(({ tag }) => tag === 'Double')!;
      client = sandbox.exchange.accounts.get(account.client_code!)!;
      openWith(signInAtBroker);
      await logIn(familyTrader);
      const dialog = await screen.findByRole('dialog', { name: 'Enter TOTP for AngleOne' });
      await userEvent.keyboard('00000{Enter}');
      expect(desktop.invoke).not.toHaveBeenCalledWith('storeAngleOneToken', expect.anything());
      await userEvent.keyboard('0{Enter}');
      await within(dialog).findByText(/^Authentication failed. Invalid credentials.*press Ctrl \+ R/);

      // The old code has gone, and the next one is typed at once.
      await userEvent.keyboard(`${oneTimeCode(client)}{Enter}`);
      await waitFor(() => expect(address()).toBe('/dashboard'));
      for (const { id, token } of [account, copying])
        expect(present(id).token?.interactive_token).not.toBe(token?.interactive_token);
    });

    it('lets nobody else sign in before the login is done whose code he has called off', async () => {
      const account = makePrimary('AngleOne');
      client = sandbox.exchange.accounts.get(account.client_code!)!;
      openWith(signInAtBroker);
      await logIn(familyTrader);
      await screen.findByRole('dialog', { name: 'Enter TOTP for AngleOne' });
      sandbox.faults.set('pavona', { kind: 'late', on: 'angleone', times: 1, delay: 1000 });
      await userEvent.keyboard(`${oneTimeCode(client)}{Enter}`);
      await press('Cancel');
      await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
      expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Login now' }).disabled).toBe(true);
      await waitFor(() => expect(address()).toBe('/dashboard'));
    });

    it('leaves none of his accounts to the next user where a login ends at the broker', async () => {
      makePrimary('Zerodha');
      const cache = openWith(async () => {
        throw new Error('User closed login window');
      });
      await logIn(familyTrader);
      await ends();
      await logIn(paperTrader);
      await waitFor(() => expect(address()).toBe('/dashboard'));
      expect(cache.getQueryData(brokerAccountsKey)?.data).toEqual([]);
    });

    it.each([
      ['Zerodha', storedPendingLogin],
      ['Upstox', storedPendingLogin],
      ['Kambala', storedKambalaLogin],
    ])('goes to %s itself in a plain browser, and takes no secret there', async (brokerServer, stored) => {
      const account = makePrimary(brokerServer, {
        proxyConfig: { host: '10.0.0.1', port: 8080, username: 'proxy-user', password: 'proxy-password' },
      });
      desktop = openDesktop();
      desktop.close();
      open();
      await logIn(familyTrader);
      await ends();
      const target = decodeURIComponent(assign.mock.lastCall?.[0]);
      const pending = getStoredValue(stored as typeof storedPendingLogin)!;
      expect(pending).toMatchObject({ id: account.id, api_secret: account.InteractiveSecretKey });
      const secrets = [pending.api_secret, pending.access_token, 'proxy-user', 'proxy-password'];
      expect(secrets.filter((secret) => target.includes(secret))).toEqual([]);
      expect(pending.access_token).toBe(getStoredValue(storedAccessToken));
    });
  });
});
