import type { Page } from 'puppeteer-core';
import { expect, it } from 'vitest';
import { type Sandbox, startSandbox } from '../sandbox';
import { openDesktop, openPlainBrowser } from './harness';

const EMAIL = 'asha@example.com';
const FIRST_PASSWORD = 'First@123';
const SECOND_PASSWORD = 'Second@123';

/** A user before the account screens, with hands and eyes. */
const userAt = (page: Page, sandbox: Sandbox) => {
  const press = (name: string) => page.locator(`::-p-aria(${name})`).click();
  const fill = async (label: string, text: string) => {
    await page.locator(`::-p-aria(${label})`).click({ count: 3 });
    await page.keyboard.sendCharacter(text);
  };
  const isOn = (route: string) =>
    expect.poll(() => page.evaluate(() => location.hash.slice(1) || location.pathname)).toBe(route);

  /** Types the code of the last mail into the boxes. */
  const enterCode = async () => {
    await page.locator('input[autocomplete="one-time-code"]').wait();
    await page.keyboard.type(sandbox.mails.at(-1)!.text.match(/\d{6}/)![0]);
  };

  const signUp = async () => {
    await press('Sign Up');
    await fill('First Name*', 'Asha');
    await fill('Last Name*', 'Rao');
    await fill('Email Address*', EMAIL);
    await fill('Phone Number*', '9800000001');
    await fill('Password*', FIRST_PASSWORD);
    await fill('Confirm Password*', FIRST_PASSWORD);
    await press('State*');
    await press('Maharashtra');
    await page.waitForSelector('[role="listbox"]', { hidden: true });
    await fill('City*', 'Pune');
    await press('Sign Up[role="button"]');
    await isOn('/verify');
    await enterCode();
    await press('Verify');
    await press('Skip');
    await isOn('/dashboard');
    const paperSwitch = await page.locator('::-p-aria(Paper Trade[role="switch"])').waitHandle();
    expect(await paperSwitch.evaluate((input) => (input as HTMLInputElement).checked)).toBe(true);
  };

  const openProfile = async () => {
    await press('Settings[role="button"]');
    await press('Profile[role="tab"]');
  };

  const editProfile = async () => {
    await openProfile();
    await fill('City', 'Nashik');
    await press('Save');
    await expect.poll(() => sandbox.accountService.store.byEmail(EMAIL)?.profile.city).toBe('Nashik');
  };

  const signOut = async () => {
    await press('Logout[role="tab"]');
    await isOn('/login');
    await page.locator('::-p-aria(Login now)').wait();
  };

  const logIn = async (password: string) => {
    await fill('Email*', EMAIL);
    await page.keyboard.press('Tab');
    await page.keyboard.sendCharacter(password);
    await page.keyboard.press('Enter');
  };

  const resetPassword = async () => {
    await press('Forgot?');
    await fill('Email Address*', EMAIL);
    await press('Send OTP');
    await enterCode();
    await press('Verify OTP[role="button"]');
    await fill('Password*', SECOND_PASSWORD);
    await fill('Confirm Password*', SECOND_PASSWORD);
    await press('Reset Password');
    await isOn('/login');
  };
  return { press, isOn, signUp, openProfile, editProfile, signOut, logIn, resetPassword };
};

it('takes a new user from the sign-up to a new password', async () => {
  const desktop = await openDesktop();
  const user = userAt(desktop.mainPage, desktop.sandbox);
  await user.signUp();
  await user.editProfile();
  await user.signOut();

  await user.press('Remember Me');
  await user.logIn(FIRST_PASSWORD);
  await user.isOn('/dashboard');
  await user.openProfile();
  await user.signOut();
  await user.press('Login now');
  await user.isOn('/dashboard');

  await user.openProfile();
  await user.signOut();
  await user.resetPassword();
  await user.logIn(SECOND_PASSWORD);
  await user.isOn('/dashboard');
  await desktop.stop();
});

it('does the same in a plain browser, which remembers no login', async () => {
  const sandbox = await startSandbox();
  const browser = await openPlainBrowser(sandbox);
  const user = userAt(browser.page, sandbox);
  await user.signUp();
  await user.editProfile();
  await user.signOut();
  await user.resetPassword();
  await user.logIn(SECOND_PASSWORD);
  await user.isOn('/dashboard');
  await browser.stop();
  await sandbox.stop();
});
