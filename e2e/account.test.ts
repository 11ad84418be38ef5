import type { Page } from 'puppeteer-core';
import { expect, it } from 'vitest';
import { type Sandbox, startSandbox } from '../sandbox';
import { handsOn, NEWCOMER } from './accountHands';
import { openDesktop, openPlainBrowser } from './harness';

const { email: EMAIL, password: FIRST_PASSWORD } = NEWCOMER;
const SECOND_PASSWORD = 'Second@123';

const userAt = (page: Page, sandbox: Sandbox) => {
  const { press, fill, isOn, enterCode, signUp: register } = handsOn(page, sandbox);

  const signUp = async () => {
    await register();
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
