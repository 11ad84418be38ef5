// @vitest-environment jsdom
import { TOTP } from 'otpauth';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { applyDeploymentSettings, type DeploymentSettings } from '../model/deployment';
import { type FakeLoginView, FakePlatform } from '../shell/platform/testing/fakePlatform';
import type { BrokerLoginRequest } from '../shell/records';
import { openBrokerLoginWindow } from './brokerLogin';
import { autofillScript } from './brokerLoginAutofill';

const loginAddress = 'https://kite.test/connect/login?redirect_uri=https://app.test/zerodha-redirect';

beforeEach(() => {
  applyDeploymentSettings({
    shell: { brokerLoginHosts: ['sso.test'], sandboxLoginHost: '127.0.0.1:4100' },
  } as DeploymentSettings);
});

const openLogin = (request: string | BrokerLoginRequest = loginAddress) => {
  const platform = new FakePlatform();
  const answer = openBrokerLoginWindow(platform, request);
  answer.catch(() => {});
  return { answer, view: platform.loginViews[0] as FakeLoginView };
};

describe('the login window', () => {
  it.each([
    ['https://any.test/app/zerodha-redirect?request_token=r1&status=success', { request_token: 'r1' }],
    ['http://localhost:3001/?code=c1&state=s1', { code: 'c1', state: 's1' }],
    ['https://x.test/upstox-redirect?code=c2&user_params=u', { code: 'c2', user_params: 'u' }],
    ['https://[broken/kambala-redirect?code=c', {}],
  ])('answers with what %s carries', async (url, values) => {
    const { answer, view } = openLogin();
    expect(view.navigate(loginAddress)).toBe(false);
    expect(view.isOpen()).toBe(true);
    expect(view.navigate(url)).toBe(true);
    expect(view.isOpen()).toBe(false);
    expect(await answer).toEqual({ ...values, url });
  });

  it('fails when the user closes it or the page cannot be loaded, but not on a replaced load', async () => {
    const closed = openLogin();
    closed.view.failLoad('ERR_ABORTED');
    expect(closed.view.isOpen()).toBe(true);
    closed.view.close();
    await expect(closed.answer).rejects.toThrow('User closed login window');

    const failed = openLogin();
    failed.view.failLoad('ERR_NAME_NOT_RESOLVED');
    expect(failed.view.isOpen()).toBe(false);
    await expect(failed.answer).rejects.toThrow('Failed to load URL: ERR_NAME_NOT_RESOLVED');
  });

  it.each(['file:///etc/passwd', 'chrome://settings', 'kite.test/login', ''])(
    'does not open "%s"',
    async (url) => {
      const platform = new FakePlatform();
      await expect(openBrokerLoginWindow(platform, { url })).rejects.toThrow(
        'Only web addresses are opened.',
      );
      expect(platform.loginViews).toEqual([]);
    },
  );

  it.each([
    { page: 'https://kite.test/connect/login', isFilled: true },
    { page: 'https://sso.test/second-step', isFilled: true },
    { page: 'http://127.0.0.1:4100/login', isFilled: true },
    { page: 'http://kite.test/connect/login', isFilled: false },
    { page: 'https://kite.test.evil.test/', isFilled: false },
    { page: 'about:blank', isFilled: false },
  ])('fills in the password at $page: $isFilled', ({ page, isFilled }) => {
    const { view } = openLogin({ url: loginAddress, userId: 'AB12', password: 'secret' });
    view.shownAddress = page;
    view.finishPage();
    expect(view.scripts.length).toBe(isFilled ? 1 : 0);
  });
});

describe('the autofill', () => {
  beforeEach(() => {
    vi.useFakeTimers();
    vi.setSystemTime(Date.UTC(2026, 7, 10, 4, 30, 25));
    document.body.innerHTML =
      '<input placeholder="User ID"><input type="password"><input name="twofa_TOTP"><input id="other">';
  });
  afterEach(() => vi.useRealTimers());

  const inputs = () => [...document.querySelectorAll('input')] as HTMLInputElement[];
  const values = () => inputs().map(({ value }) => value);
  // biome-ignore lint/security/noGlobalEval: the script is text for a foreign page, and is run as that page would
  const runInPage = (script: string) => window.eval(script);

  const otp = 'JBSWY3DPEHPK3PXP';
  const code = (second: number) =>
    new TOTP({ secret: otp }).generate({ timestamp: Date.UTC(2026, 7, 10, 4, 30, second) });

  it('fills the fields, again after a reset, with the code of the moment', () => {
    const heard: string[] = [];
    for (const type of ['input', 'change', 'keydown', 'keyup'])
      document.body.addEventListener(type, () => heard.push(type), { once: true });

    runInPage(autofillScript(location.host, { userId: 'AB12', password: 'secret', otp }));
    vi.advanceTimersByTime(250);
    expect(values()).toEqual(['AB12', 'secret', code(25), '']);
    expect(heard).toEqual(['input', 'change', 'keydown', 'keyup']);

    inputs()[3]?.focus();
    (inputs()[0] as HTMLInputElement).value = '';
    vi.advanceTimersByTime(250);
    expect(values()[0]).toBe('AB12');
  });

  it('fills a code that is asked for later with the code of that moment', () => {
    const codeField = inputs()[2] as HTMLInputElement;
    codeField.remove();
    runInPage(autofillScript(location.host, { userId: 'AB12', otp }));
    vi.advanceTimersByTime(6000);
    document.body.append(codeField);
    vi.advanceTimersByTime(250);
    expect(codeField.value).toBe(code(31));
  });

  it('keeps out of the field in which the user types, and ends after 30 seconds', () => {
    const [user, password] = inputs() as [HTMLInputElement, HTMLInputElement];
    user.focus();
    user.value = 'XY';
    runInPage(autofillScript(location.host, { userId: 'AB12', otp: '123456' }));
    vi.advanceTimersByTime(250);
    expect(values().slice(0, 3)).toEqual(['AB12', '', '123456'].with(0, 'XY'));
    password.focus();
    vi.advanceTimersByTime(30_000);
    user.value = 'by hand';
    vi.advanceTimersByTime(1000);
    expect(user.value).toBe('by hand');
  });

  it('does nothing on another host', () => {
    runInPage(autofillScript('kite.test', { userId: 'AB12' }));
    vi.advanceTimersByTime(1000);
    expect(values()[0]).toBe('');
  });
});
