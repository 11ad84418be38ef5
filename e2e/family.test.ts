import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { demoUsers, type TradingAccount } from '../sandbox';
import { type Desktop, openDesktop, until } from './harness';
import { signIn } from './signIn';

let desktop: Desktop;
let window: Page;
/** The account that copies twice the primary's quantity. */
let double: TradingAccount;

const user = () => desktop.sandbox.accountService.store.byEmail(demoUsers[1]!.email)!;

const changeSettings = (changes: Record<string, number>) => {
  const { id, settings } = user();
  desktop.sandbox.accountService.store.save({ id, settings: { ...settings, ...changes } });
};

const typeQuantity = async () => {
  const { mainPage } = desktop;
  await mainPage.locator('tr[aria-current]').wait();
  await mainPage.locator('::-p-xpath(//label[.="Quantity"]/..//input)').click({ count: 3 });
  await mainPage.keyboard.type('130\n');
};

beforeAll(async () => {
  desktop = await openDesktop();
  const { mainPage, sandbox } = desktop;
  double = sandbox.exchange.account('XTS3');
  const { id, accounts } = user();
  sandbox.accountService.store.save({ id, accounts: accounts.slice(0, 3) });
  changeSettings({ retryOrder: 0, autoReconcile: 1, reconcileAfter: 6 });
  await mainPage.setViewport({ width: 1920, height: 1080 });
  await signIn(desktop, 1);
  await typeQuantity();
  await mainPage.locator('[aria-label="Open Position for all brokers"]').click();
  window = await desktop.window('brokerPositions');
  await window.setViewport({ width: 1920, height: 1080 });
});
afterAll(() => desktop.stop());

const redRows = () =>
  window.$$eval('.account.outOfLine td:nth-child(2)', (cells) => cells.map((cell) => cell.textContent));
const held = () => Object.values(double.holdings());
const inRow = (selector: string) => window.locator(`::-p-xpath(//tr[contains(., "Double")]) ${selector}`);

const sellStraddle = async () => {
  const { length } = double.orders;
  await desktop.mainPage.locator('[aria-label="Sell 24500 straddle"]').click();
  await until(() => double.orders.length === length + 2);
};

const sellWithoutCopy = async () => {
  double.rejects = () => 'Margin exceeds the available funds';
  await sellStraddle();
  double.rejects = undefined;
};

it('a refused copy turns the row red until the countdown has ended', async () => {
  // An account that has never traded is left to the user.
  await sellStraddle();
  await sellWithoutCopy();
  await expect.poll(redRows).toEqual(['SDouble']);
  await expect.poll(held).toEqual([-520, -520]);
  await expect.poll(redRows).toEqual([]);
});

it('without a countdown, until "Reconcile" is pressed', async () => {
  changeSettings({ autoReconcile: 0 });
  await desktop.mainPage.reload();
  await typeQuantity();
  await until(() => desktop.sandbox.orderStreams.isHeard(double));
  await sellWithoutCopy();
  await expect.poll(redRows).toEqual(['SDouble']);
  await window.locator('[aria-label="Reconcile"]').click();
  await expect.poll(held).toEqual([-780, -780]);
  await expect.poll(redRows).toEqual([]);
});

it('a multiplier set in the window sizes the next order', async () => {
  await inRow('[aria-label="Set Multiplier"]').click();
  await window.locator('[placeholder="1.0"]').fill('3');
  await window.keyboard.press('Enter');
  await window.waitForFunction(() => document.body.textContent.includes('Total Multiplier: 4.50'));
  await sellStraddle();
  expect(double.orders.slice(-2).map(({ quantity }) => quantity)).toEqual([390, 390]);
});

it('"Exit All" empties the account and switches it off', async () => {
  await inRow('::-p-text(Exit All)').click();
  await expect.poll(held).toEqual([]);
  await window.waitForFunction(() => document.querySelectorAll('.account').length === 2);
  expect(held()).toEqual([]);
});
