import type { Page } from 'puppeteer-core';

/** A trader who sets one rule of each form that enters. All wait for a market somewhat dearer than the sandbox's first. */
export const entryRuleHands = (page: Page) => {
  const within = (scope: string) => {
    const last = async (selector: string) => {
      await page.waitForSelector(`${scope} ${selector}`);
      return (await page.$$(`${scope} ${selector}`)).at(-1)!;
    };
    const press = async (name: string, role = 'button') =>
      (await last(`::-p-aria([name="${name}"][role="${role}"])`)).click();
    const fill = async (fields: Record<string, string>, role = 'textbox') => {
      for (const [name, text] of Object.entries(fields)) {
        await (await last(`::-p-aria([name="${name}"][role="${role}"])`)).click({ count: 3 });
        await page.keyboard.sendCharacter(text);
      }
    };
    const choose = async (name: string, option: string) => {
      await press(name, 'combobox');
      await page.locator(`[role=option]:not([aria-disabled])::-p-text("${option}")`).click();
      await page.waitForSelector('[role="listbox"]', { hidden: true });
    };
    return { press, fill, choose, count: (fields: Record<string, string>) => fill(fields, 'spinbutton') };
  };
  const section = (name: string) => within(`[aria-label="${name}"]`);
  const openTab = (name: string) =>
    page.$eval(`[role=tab]::-p-text(${name})`, (tab) => (tab as HTMLElement).click());
  const shows = (scope: string, text: RegExp) =>
    page.waitForFunction(
      (name, source) =>
        new RegExp(source).test(document.querySelector(`[aria-label="${name}"]`)?.textContent ?? ''),
      {},
      scope,
      text.source,
    );

  const setEntries = async () => {
    await openTab('Auto-Entry');
    const time = section('Time based entries');
    await time.fill({ 'CE Premium': '0', 'PE Premium': '10' });
    await time.count({ Qty: '130' });
    await page.keyboard.press('Tab');
    await page.keyboard.type('100100');
    await time.press('Add Rule');

    const atm = section('ATM entry rules');
    await atm.choose('Entry type', 'Spot Wise');
    await atm.choose('CE Strike', 'OTM+4');
    await atm.choose('PE Strike', 'None');
    await atm.fill({ 'Spot Price': '24505' });
    await atm.count({ Quantity: '260' });
    await atm.press('Hedges', 'checkbox');
    await atm.press('Add Rule');

    const ladder = section('Multi-leg entry');
    await ladder.choose('Starting strike', 'OTM+2');
    await ladder.press('SELL');
    await ladder.fill({ 'No. of strikes': '2', 'Atm Price': '150' });
    await ladder.count({ Quantity: '130' });
    await ladder.press('Add Rule');
  };

  const setPair = async () => {
    await openTab('Pair');
    const legs = section('Positions');
    await legs.press('NIFTY');
    await legs.count({ Quantity: '40' });
    const pair = section('Pair rule');
    await pair.fill({ 'Pred. Price': '136', 'Rule Name': 'spread', Entry: '780', SL: '1000' });
    await shows('Pair rule', /Diff\. \d/);
    await pair.press('Add Rule');
    await shows('Active pair rules', /1\. spread/);
  };

  const setPremiumRule = async (
    kind: string,
    levels: Record<string, string>,
    setLegs: (form: ReturnType<typeof within>) => Promise<void>,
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
    await setEntries();
    await setPair();
    await setPremiumRule('Calendar', { Entry: '190', SL: '260' }, async (form) => {
      await form.choose('Select expiry date', '18 Aug');
      await form.count({ Qty: '130' });
    });
    await setPremiumRule('Ratio', { Entry: '75', SL: '110' }, async (form) => {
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
  };
  return { setAll, openTab, section };
};
