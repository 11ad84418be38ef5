import type { Page } from 'puppeteer-core';
import { expect, it, onTestFinished } from 'vitest';
import { type Sandbox, startSandbox } from '../sandbox';
import { handsOn, NEWCOMER } from './accountHands';
import { loadsAfter } from './eyes';
import { openDesktop, openPlainBrowser } from './harness';
import { typeOver } from './mouse';

const { email: EMAIL, password: FIRST_PASSWORD } = NEWCOMER;
const SECOND_PASSWORD = 'Second@123';

const userAt = (page: Page, sandbox: Sandbox) => {
  const { press, click, fill, isOn, enterCode, signUp: register } = handsOn(page, sandbox);

  const signUp = async () => {
    await register();
    await press('Skip');
    await isOn('/dashboard');
    await page.waitForSelector('header ::-p-xpath(.//label[.="Paper Trade"]) [role="switch"]:checked');
  };

  const openProfile = async () => {
    await click('Settings', 'header');
    await click('Profile');
  };

  const editProfile = async () => {
    await openProfile();
    await typeOver(page, 'input[name="city"]', 'Nashik');
    await click('Save');
    await expect.poll(() => sandbox.accountService.store.byEmail(EMAIL)?.profile.city).toBe('Nashik');
  };

  const signOut = async () => {
    await loadsAfter(page, () => click('Logout'));
    await isOn('/login');
    await page.locator('::-p-aria(Login now)').wait();
  };

  /** The saved login comes after the form, and takes the place of what is typed by then. */
  const isRemembered = () =>
    expect.poll(() => page.$eval('input[name="password"]', ({ value }) => value)).toBe(FIRST_PASSWORD);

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
  return { press, isOn, signUp, openProfile, editProfile, signOut, isRemembered, logIn, resetPassword };
};

it('takes a new user from the sign-up to a new password', async () => {
  const desktop = await openDesktop();
  onTestFinished(desktop.stop);
  const user = userAt(desktop.mainPage, desktop.sandbox);
  await user.signUp();
  await user.editProfile();
  await user.signOut();

  await user.press('Remember Me');
  await user.logIn(FIRST_PASSWORD);
  await user.isOn('/dashboard');
  await user.openProfile();
  await user.signOut();
  await user.isRemembered();
  await user.press('Login now');
  await user.isOn('/dashboard');

  await user.openProfile();
  await user.signOut();
  await user.resetPassword();
  await user.isRemembered();
  await user.logIn(SECOND_PASSWORD);
  await user.isOn('/dashboard');
});

it('does the same in a plain browser, which remembers no login', async () => {
  const sandbox = await startSandbox();
  const browser = await openPlainBrowser(sandbox);
  onTestFinished(() => browser.stop().then(sandbox.stop));
  const user = userAt(browser.page, sandbox);
  await user.signUp();
  await user.editProfile();
  await user.signOut();
  await user.resetPassword();
  await user.logIn(SECOND_PASSWORD);
  await user.isOn('/dashboard');
});
