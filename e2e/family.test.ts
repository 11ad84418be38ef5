import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { demoUsers, type TradingAccount } from '../sandbox';
import { pause } from '../src/model';
import { enter, noticesOf, openSideWindow, shownPositions, tremble } from './dayHands';
import { type Desktop, openDesktop, until } from './harness';
import { click } from './mouse';
import { signIn } from './signIn';

let desktop: Desktop;
let window: Page;
/** The account that copies twice the primary's quantity. */
let double: TradingAccount;
let calm: () => void;

const user = () => desktop.sandbox.accountService.store.byEmail(demoUsers[1]!.email)!;

const changeSettings = (changes: Record<string, number>) => {
  const { id, settings } = user();
  desktop.sandbox.accountService.store.save({ id, settings: { ...settings, ...changes } });
};

const getReady = async () => {
  const { mainPage, sandbox } = desktop;
  await mainPage.waitForSelector('tr[aria-current]');
  await until(() => [sandbox.exchange.account('XTS1'), double].every(sandbox.orderStreams.isHeard));
  await enter(mainPage, '::-p-xpath(//label[.="Quantity"]/..//input)', '130');
};

beforeAll(async () => {
  desktop = await openDesktop();
  const { mainPage, sandbox } = desktop;
  double = sandbox.exchange.account('XTS3');
  const { id, accounts } = user();
  sandbox.accountService.store.save({ id, accounts: accounts.slice(0, 3) });
  changeSettings({ retryOrder: 0, autoReconcile: 1, reconcileAfter: 6 });
  await mainPage.setViewport({ width: 1920, height: 1080 });
  calm = tremble(sandbox);
  await signIn(desktop, 1);
  await getReady();
  window = await openSideWindow(desktop, 'brokerPositions');
  await window.setViewport({ width: 1920, height: 1080 });
});
afterAll(() => {
  calm();
  return desktop.stop();
});

const redRows = () =>
  window.$$eval('.account.outOfLine td:nth-child(2)', (cells) => cells.map((cell) => cell.textContent));
const held = () => Object.values(double.holdings());
const clickInRow = (selector: string) => click(window, `::-p-xpath(//tr[contains(., "Double")]) ${selector}`);
const rejections = async () =>
  (await noticesOf(desktop.mainPage)).filter((notice) => notice.startsWith('Order rejected'));

const sellStraddle = async () => {
  const { length } = double.orders;
  await click(desktop.mainPage, '[aria-label="Sell 24500 straddle"]');
  await until(() => double.orders.length >= length + 2);
};

/** The broker refuses corrections as well, until the row has been seen red. */
const sellWithoutCopy = async (primaryHolds: number) => {
  double.rejects = () => 'Margin exceeds the available funds';
  await sellStraddle();
  await expect
    .poll(() => shownPositions(desktop.mainPage))
    .toEqual([`CE 24500 ${primaryHolds}`, `PE 24500 ${primaryHolds}`]);
  await expect.poll(redRows).toEqual(['SDouble']);
  double.rejects = undefined;
};

it('a refused copy turns the row red until the countdown has ended', async () => {
  // An account that has never traded is left to the user.
  await sellStraddle();
  await sellWithoutCopy(-260);
  await expect.poll(held).toEqual([-520, -520]);
  await expect.poll(redRows).toEqual([]);
});

it('without a countdown, until "Reconcile" is pressed', async () => {
  changeSettings({ autoReconcile: 0 });
  await desktop.mainPage.reload();
  await getReady();
  const { length } = await rejections();
  await sellWithoutCopy(-390);
  // A pass leaves out an account whose orders may still fill.
  await expect.poll(rejections).toHaveLength(length + 2);
  await click(window, '[aria-label="Reconcile"]');
  await expect.poll(held).toEqual([-780, -780]);
  await expect.poll(redRows).toEqual([]);
});

it('a comma in a multiplier counts as its point', async () => {
  await clickInRow('[aria-label="Set Multiplier"]');
  await enter(window, '[placeholder="1.0"]', '2,5');
  await window.waitForFunction(() => document.body.textContent.includes('Total Multiplier: 4.00'));
});

it('the mouse wheel changes no multiplier', async () => {
  const field = '[aria-label="Multiplier of Double (XTS3)"]';
  const value = () => window.$eval(field, (input) => (input as HTMLInputElement).value);
  await click(window, '::-p-text(Auto Multipliers)');
  await click(window, field);
  const before = await value();
  await window.mouse.wheel({ deltaY: -100 });
  await pause(300);
  expect(await value()).toBe(before);
  await window.keyboard.press('Escape');
});

it('a multiplier set in the window sizes the next order', async () => {
  await clickInRow('[aria-label="Set Multiplier"]');
  await enter(window, '[placeholder="1.0"]', '3');
  await window.waitForFunction(() => document.body.textContent.includes('Total Multiplier: 4.50'));
  await sellStraddle();
  expect(double.orders.slice(-2).map(({ quantity }) => quantity)).toEqual([390, 390]);
});

it('"Exit All" empties the account and switches it off', async () => {
  await clickInRow('::-p-text(Exit All)');
  await expect.poll(held).toEqual([]);
  // Under the pointer the account's place stays empty.
  await window.mouse.move(0, 0);
  await window.waitForFunction(() => document.querySelectorAll('.account').length === 2);
  expect(held()).toEqual([]);
});
