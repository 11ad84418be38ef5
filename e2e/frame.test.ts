import type { Page } from 'puppeteer-core';
import { expect, it, onTestFinished, vi } from 'vitest';
import { demoUsers, type Sandbox, startSandbox } from '../sandbox';
import { deliverLink } from '../src/shell/platform/main';
import { loadsAfter } from './eyes';
import { openDesktop, openPlainBrowser } from './harness';
import { click } from './mouse';

const tokenOf = async (sandbox: Sandbox, place: number): Promise<string> => {
  const { email, password } = demoUsers[place]!;
  const reply = await fetch(`${sandbox.url}/pavona/auth/login`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ email, password }),
  });
  return ((await reply.json()) as { access_token: string }).access_token;
};

const press = (page: Page, name: string) =>
  click(page, `::-p-xpath(//button[.="${name}" or @aria-label="${name}"])`);
const route = (page: Page) => page.evaluate(() => location.hash || location.pathname);

it('signs in by a link when asked to, asks again before another link takes over, and signs out', async () => {
  const desktop = await openDesktop();
  onTestFinished(desktop.stop);
  const { mainPage: page, sandbox } = desktop;
  vi.stubEnv('PAVONA_USER_DATA', desktop.userData);
  const followLinkOf = async (place: number) =>
    deliverLink(`pavona://open?access_token=${await tokenOf(sandbox, place)}`);
  await expect.poll(() => route(page)).toBe('#/login');

  await followLinkOf(1);
  await loadsAfter(page, () => press(page, 'Sign in'));
  await expect.poll(() => route(page)).toBe('#/dashboard');
  await page.locator('::-p-text(Version)').wait();

  await followLinkOf(0);
  await press(page, 'Stay signed in');
  await press(page, 'Settings');
  await press(page, 'Logout');
  await expect.poll(() => route(page)).toBe('#/login');
  vi.unstubAllEnvs();
});

it('reads its routes from the path in a plain browser', async () => {
  const sandbox = await startSandbox();
  const browser = await openPlainBrowser(sandbox);
  onTestFinished(() => browser.stop().then(sandbox.stop));
  const { page } = browser;
  await page.goto(new URL('/dashboard', page.url()).href);
  await expect.poll(() => route(page)).toBe('/login');
});
