import type { Page } from 'puppeteer-core';
import { press as pressControl } from './dayHands';

/** Milliseconds. The mouse, the accessibility tree and a wait for frames each take many times as long. */
const OFTEN = { polling: 20 };

/** In the page: presses the last control of that name in a part of a form, or types over its text. */
const workControl = (part: string, wanted: string, text?: string): boolean => {
  const controls = document.querySelectorAll<HTMLElement>(
    `[aria-label="${part}"] :is(button, input:not([aria-hidden]), [role=combobox]):not(:disabled)`,
  );
  const control = [...controls].findLast(
    (each) =>
      wanted ===
      (each.ariaLabel ??
        each.closest('.MuiFormControl-root')?.querySelector('.MuiFormLabel-root')?.textContent ??
        (each.closest('label') ?? each).textContent),
  );
  control?.focus();
  if (control?.role === 'combobox') control.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }));
  else if (control instanceof HTMLInputElement && text !== undefined) {
    control.select();
    document.execCommand('insertText', false, text);
  } else control?.click();
  return control !== undefined;
};

const pickOption = (value: string): boolean => {
  const option = document.querySelector<HTMLElement>(`[role=option][data-value^="${value}"]`);
  option?.click();
  return option !== null;
};

/** A trader who sets one rule of each form that enters. All wait for a market somewhat dearer than the sandbox's first. */
export const entryRuleHands = (page: Page) => {
  const section = (scope: string) => {
    const press = (name: string) => page.waitForFunction(workControl, OFTEN, scope, name);
    const fill = async (fields: Record<string, string>) => {
      for (const [name, text] of Object.entries(fields))
        await page.waitForFunction(workControl, OFTEN, scope, name, text);
    };
    const choose = async (name: string, value: string) => {
      await press(name);
      await page.waitForFunction(pickOption, OFTEN, value);
      await page.waitForFunction(() => !document.querySelector('[role=listbox]'), OFTEN);
    };
    return { press, fill, choose };
  };
  const openTab = (name: string) => pressControl(page, `[role=tab]::-p-text(${name})`);
  const shows = (scope: string, text: RegExp) =>
    page.waitForFunction(
      (name, source) =>
        new RegExp(source).test(document.querySelector(`[aria-label="${name}"]`)?.textContent ?? ''),
      OFTEN,
      scope,
      text.source,
    );

  const setEntries = async () => {
    await openTab('Auto-Entry');
    const time = section('Time based entries');
    await time.fill({ 'CE Premium': '0', 'PE Premium': '9' });
    await time.fill({ Qty: '130' });
    await page.keyboard.press('Tab');
    await page.keyboard.type('100100');
    await time.press('Add Rule');

    const atm = section('ATM entry rules');
    await atm.choose('Entry type', 'SPOT');
    await atm.choose('CE Strike', 'OTM+4');
    await atm.choose('PE Strike', 'None');
    await atm.fill({ 'Spot Price': '24502' });
    await atm.fill({ Quantity: '260' });
    await atm.press('Hedges');
    await atm.press('Add Rule');

    const ladder = section('Multi-leg entry');
    await ladder.choose('Starting strike', 'OTM+2');
    await ladder.press('SELL');
    await ladder.fill({ 'No. of strikes': '2', 'Atm Price': '150' });
    await ladder.fill({ Quantity: '130' });
    await ladder.press('Add Rule');
  };

  const setPair = async () => {
    await openTab('Pair');
    const legs = section('Positions');
    await legs.press('NIFTY');
    await legs.fill({ Quantity: '40' });
    const pair = section('Pair rule');
    await pair.fill({ 'Pred. Price': '136', 'Rule Name': 'spread', Entry: '780', SL: '1000' });
    await shows('Pair rule', /Diff\. \d/);
    await pair.press('Add Rule');
    await shows('Active pair rules', /1\. spread/);
  };

  const setPremiumRule = async (
    kind: string,
    levels: Record<string, string>,
    setLegs: (form: ReturnType<typeof section>) => Promise<void>,
  ) => {
    await openTab(kind);
    const form = section(`New ${kind.toLowerCase()} rule`);
    await setLegs(form);
    await form.fill(levels);
    await shows('Legs', /^[^-]*$/);
    await form.press('Add Rule');
    await shows(`Active ${kind.toLowerCase()} rules`, /\d-[CP]E/);
  };

  const setAll = async () => {
    await setPair();
    await setPremiumRule('Calendar', { Entry: '190', SL: '260' }, async (form) => {
      await form.choose('Select expiry date', '2026-08-18');
      await form.fill({ Qty: '130' });
    });
    await setPremiumRule('Ratio', { Entry: '71', SL: '110' }, async (form) => {
      await form.fill({ 'Qty (lots)': '2', 'Ratio A': '2', 'Ratio B': '1' });
      await form.press('CE');
      await form.press('Add Row');
      await form.press('2');
      await form.press('SELL');
      await form.press('PE');
    });
    await setPremiumRule(
      'Churning',
      { Entry: '50', SL: '75', Target: '10', Avg: '40', 'Avg Lots': '2' },
      async (form) => {
        await form.press('BUY');
        await form.choose('Strike', 'OTM+1');
      },
    );
    // Last, as these forms refuse a rule while prices are missing, and show none to wait for.
    await setEntries();
  };
  return { setAll, openTab, section };
};
