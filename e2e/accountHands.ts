import type { Page } from 'puppeteer-core';
import { oneTimeCode, type Sandbox, type TradingAccount } from '../sandbox';
import { until } from './harness';
import { choose as chooseIn, click as clickOn, typeOver } from './mouse';

export const NEWCOMER = { email: 'asha@example.com', password: 'First@123' };

/** A user before the account screens, with hands and eyes. */
export const handsOn = (page: Page, sandbox: Sandbox) => {
  const press = (name: string) => clickOn(page, `::-p-aria(${name})`);
  /** On the dashboard a search of the accessibility tree takes seconds. */
  const click = (name: string, within = 'body') => {
    const control = 'self::button or self::li or self::label';
    return clickOn(page, `${within} ::-p-xpath(.//*[${control}][.="${name}" or @aria-label="${name}"])`);
  };
  const fill = (label: string, text: string) => typeOver(page, `::-p-aria(${label})`, text);
  const isOn = (route: string) =>
    until(async () => (await page.evaluate(() => location.hash.slice(1) || location.pathname)) === route);
  /** A page that is just loading has no body yet, and a look that fails would be the last one. */
  const sees = (text: string) =>
    page.waitForFunction((words) => document.body?.textContent.includes(words), {}, text);
  const choose = (option: string) =>
    chooseIn(page, 'form [role="combobox"]', `[role="listbox"] ::-p-xpath(.//li[.="${option}"])`);

  const typeCode = async (code: () => string) => {
    await clickOn(page, 'input[autocomplete="one-time-code"]');
    await page.keyboard.type(code());
  };
  /** Types the code of the last mail into the boxes. */
  const enterCode = async () => {
    await until(() => sandbox.mails.length > 0);
    await typeCode(() => sandbox.mails.at(-1)!.text.match(/\d{6}/)![0]);
  };

  /** Ends on the page for a first broker account. */
  const signUp = async () => {
    await press('Sign Up');
    await fill('First Name*', 'Asha');
    await fill('Last Name*', 'Rao');
    await fill('Email Address*', NEWCOMER.email);
    await fill('Phone Number*', '9800000001');
    await fill('Password*', NEWCOMER.password);
    await fill('Confirm Password*', NEWCOMER.password);
    await choose('Maharashtra');
    await fill('City*', 'Pune');
    await press('Sign Up[role="button"]');
    await isOn('/verify');
    await enterCode();
    await press('Verify');
  };

  /** Types over the form's fields of these names, where it has them. A click at each would take long. */
  const fillFields = (texts: Record<string, string>) =>
    page.evaluate(async (typed) => {
      for (const [name, text] of Object.entries(typed)) {
        const field = document.querySelector<HTMLInputElement>(`form input[name="${name}"]`);
        if (!field) continue;
        field.focus();
        field.select();
        document.execCommand('insertText', false, text);
        // The form takes each change before the next.
        await Promise.resolve();
      }
    }, texts);

  /** Types a client's credentials into every field of the broker form that asks for one. */
  const fillCredentials = async (server: string, { credentials, clientCode }: TradingAccount) => {
    await choose(server);
    await fillFields({ ...credentials, brokerId: clientCode });
  };

  const giveCode = async (client: TradingAccount) => {
    await typeCode(() => oneTimeCode(client));
    await click('Submit');
  };

  const openList = async () => {
    await page.waitForSelector('tr[aria-current]');
    await click('Settings', 'header');
    await click('Broker');
    await sees('Broker List');
  };

  const row = (id: number) => `tr[data-rfd-draggable-id="${id}"]`;
  const pressIn = (id: number, name: string) => click(name, row(id));
  const confirm = (name: string) => click(name, '.MuiDialog-paper');
  const dialogsGone = () => page.waitForSelector('.MuiDialog-root', { hidden: true });

  return {
    press,
    click,
    fill,
    isOn,
    sees,
    enterCode,
    signUp,
    fillFields,
    fillCredentials,
    giveCode,
    openList,
    row,
    pressIn,
    confirm,
    dialogsGone,
  };
};
