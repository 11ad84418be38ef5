import { oneTimeCode } from '../gateway';
import { now } from '../model/clock';
import type { BrokerLoginRequest } from '../shell/records';

const CODE_LASTS = 30_000;

/** The present one-time code and the next one, if `otp` is the secret that makes them. Otherwise `otp` is the code. */
const oneTimeCodes = (otp: string): [string, string] => {
  const secret = otp.replace(/\s/g, '');
  if (!/^[A-Z2-7]{16,}=*$/i.test(secret)) return [otp, otp];
  return [oneTimeCode(secret), oneTimeCode(secret, now() + CODE_LASTS)];
};

/**
 * A script for a broker's login page on `host`. For 30 seconds it fills user id, password and one-time code into
 * the fields that it finds, again when the page resets them, but never while the user types there.
 *
 * It is text because it runs in someone else's page, without anything of this program around it.
 */
export const autofillScript = (host: string, { userId, password, otp }: Partial<BrokerLoginRequest>) => {
  const fields = {
    user: userId ?? '',
    password: password ?? '',
    codes: oneTimeCodes(otp ?? ''),
    nextCodeIn: CODE_LASTS - (now() % CODE_LASTS),
  };
  return `(${PAGE_FUNCTION})(${JSON.stringify(host)}, ${JSON.stringify(fields)})`;
};

const PAGE_FUNCTION = `(host, credentials) => {
  clearInterval(window.__pavona_autofill_timer);
  if (location.host !== host) return;

  const selectors = {
    user: [
      '#lgnusrid', 'input[ref="txt_userId"]', 'input.inputArea',
      'input[placeholder*="user" i]', 'input[name*="user" i]', 'input[name*="uid" i]',
    ],
    password: [
      '#lgnpwd', 'input[ref="txt_pwd"]', 'input[type="password"]',
      'input[name*="password" i]', 'input[name*="pwd" i]', 'input[placeholder*="password" i]',
    ],
    code: [
      '#lgnotp', 'input[ref="txt_2fa"]', 'input[name*="2fa" i]', 'input[name*="otp" i]',
      'input[placeholder*="otp" i]',
    ],
  };
  const find = (name) => {
    for (const selector of selectors[name]) {
      const field = document.querySelector(selector);
      if (field) return field;
    }
  };

  const fill = (field, value) => {
    field.focus();
    // The page's framework only notices a value that is set the way a user's typing sets it.
    const setter = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value')?.set;
    if (setter) setter.call(field, value);
    else field.value = value;
    try {
      field._assign?.(value);
    } catch {}
    field._value = value;
    const options = { bubbles: true, cancelable: true };
    field.dispatchEvent(new Event('input', options));
    field.dispatchEvent(new Event('change', options));
    for (const type of ['keydown', 'keyup'])
      field.dispatchEvent(new KeyboardEvent(type, { ...options, key: value.at(-1) }));
  };

  const start = Date.now();
  const valueOf = {
    user: () => credentials.user,
    password: () => credentials.password,
    code: () => credentials.codes[Date.now() - start < credentials.nextCodeIn ? 0 : 1],
  };

  let stableTicks = 0;
  const timer = setInterval(() => {
    let isStable = true;
    for (const name of ['user', 'password', 'code']) {
      const field = find(name);
      const value = valueOf[name]();
      if (field && value && field.value !== value && field !== document.activeElement) fill(field, value);
      if (!field || (value && field.value !== value)) isStable = false;
    }
    stableTicks = isStable ? stableTicks + 1 : 0;
    if (stableTicks === 5) clearInterval(timer);
  }, 250);
  window.__pavona_autofill_timer = timer;
  setTimeout(() => clearInterval(timer), 30000);
}`;
