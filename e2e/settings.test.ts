import type { Page } from 'puppeteer-core';
import { expect, it, onTestFinished } from 'vitest';
import { demoUsers } from '../sandbox';
import { watchNotices } from './eyes';
import { openDesktop } from './harness';
import { choose as chooseIn, click, typeOver } from './mouse';
import { signIn } from './signIn';

/** The settings drawer with the hands of a user. */
const settingsOf = (page: Page) => {
  const press = (name: string) => click(page, `::-p-aria(${name})`);
  const fill = (name: string, text: string) => typeOver(page, `::-p-aria(${name}[role="spinbutton"])`, text);
  const choose = (name: string, entry: string) =>
    chooseIn(page, `::-p-aria(${name}[role="combobox"])`, `::-p-aria(${entry}[role="option"])`);
  const turn = (name: string) => press(`${name}[role="switch"]`);
  const open = async () => {
    await press('Settings[role="button"]');
    await page.locator('::-p-text(Order Type)').wait();
  };
  /** What the fields of a tab show, in their order. */
  const shownOn = async (tab: string) => {
    await press(`${tab}[role="tab"]`);
    return page.$$eval('form input:not([role="switch"]), form input[role="switch"]:checked', (fields) =>
      fields.map((field) => field.value),
    );
  };
  const shown = async () => [await shownOn('General'), await shownOn('RMS'), await shownOn('Family Account')];
  return { press, fill, choose, turn, open, shown };
};

it('keeps every kind of setting over a new start of the page', async () => {
  const desktop = await openDesktop();
  onTestFinished(desktop.stop);
  const { mainPage: page, sandbox } = desktop;
  await signIn(desktop, 1);
  const { press, fill, choose, turn, open, shown } = settingsOf(page);
  await open();
  await press('Dark theme');
  await choose('Order Type', 'Market Protection');
  await fill('Market Protection', '12.5');
  await fill('Order Retry', '0');
  await choose('Initial Move To', 'Strike +ITM4');
  await choose('Nifty Interval', '200');
  await turn('Sell First On Entry');

  await press('RMS[role="tab"]');
  await choose('Max Strike to Order', 'ATM');
  await fill('Max Quantity', '1800');
  await fill('Predefined Stoploss', '20.5');
  await choose('Stoploss Mode', 'Trailing Stoploss');
  await choose('Fraction', '1/2');
  await choose('Action', 'Away2');
  await fill('MTM Stoploss', '-5000');

  await press('Family Account[role="tab"]');
  await turn('Auto Reconcile');
  await fill('Auto Reco. Time (Sec.)', '45');

  const notice = await watchNotices(page);
  await press('Save Settings');
  await notice('Settings saved successfully');
  const saved = await shown();
  expect(sandbox.accountService.store.byEmail(demoUsers[1]!.email)?.settings).toMatchObject({
    theme_mode: 'dark',
    limit_price: 12.5,
    retryOrder: '0',
    initial_move_to: -4,
    nifty_interval: 200,
    isSellFirst: 1,
    max_strike: 0,
    max_quantity: 1800,
    predefined_sl: 20.5,
    is_trailing: true,
    sl_quantity: '1/2 Away2',
    predefined_mtm_sl: -5000,
    reconcileAfter: 45,
  });

  await page.reload();
  await open();
  expect(await shown()).toEqual(saved);
});
