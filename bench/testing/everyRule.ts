import type { Page } from 'puppeteer-core';
import { enter, press } from '../../e2e/dayHands';
import { entryRuleHands } from '../../e2e/entryRuleHands';
import type { Desktop } from '../../e2e/harness';
import type { UserSettings } from '../../src/model';

/** Settings that give each position a trailing stop loss and a target, where its price leaves room for them. */
export const farLevels: UserSettings = { predefined_sl: 300, predefined_target: 300, is_trailing: 1 };

const pressText = (page: Page, text: string) => press(page, `[role=dialog] ::-p-text(${text})`);

const isListed = (page: Page, text: string) =>
  page.waitForSelector(`[aria-label="Active Rules"] ::-p-text(${text})`);

const armForms = async (page: Page) => {
  const { section, openTab } = entryRuleHands(page);
  const rolling = section('Rolling rule 1');
  await rolling.choose('Strike', '24550');
  await rolling.fill({ 'Upper bound': '25500', 'Lower bound': '23500' });
  await rolling.press('Add Rule');
  await isListed(page, 'Your straddle');

  await openTab('Price Rules');
  const check = section('Price rule 1');
  await check.fill({ Call: '900', Put: '900' });
  await check.press('Add Rule');
  await isListed(page, 'When LTP of');
  const difference = section('Price rule 2');
  await difference.choose('Call', '24650');
  await difference.choose('Put', '24350');
  await difference.choose('Difference type', 'Net');
  await difference.fill({ Difference: '900' });
  await difference.press('Add Rule');
  await isListed(page, 'If Ltp difference');

  await openTab('Auto Delta');
  const delta = section('Auto delta rule');
  await delta.choose('Delta Check', '2');
  await delta.fill({ 'Up from': '900', 'Up to': '10', 'Low from': '900', 'Low to': '0' });
  await delta.press('Save');
  await isListed(page, 'Shifts');

  await openTab('MTM Rule');
  const multiplier = section('MTM multiplier rules');
  await multiplier.choose('Secondary account', '2');
  await multiplier.fill({ 'Primary Margin': '10000000', Reach: '50' });
  await multiplier.press('Add Rule');
  await isListed(page, 'If Primary MTM reaches');
};

const armLevels = async (page: Page) => {
  await enter(page, 'input[aria-label="ATM SL"]', '900');
  await isListed(page, 'If ATM reaches');
  await enter(page, 'input[aria-label="SL"][placeholder="Enter SL"]', '-9000000');
  await isListed(page, 'If MTM goes below');

  await press(page, 'button[aria-label="Customize Columns"]');
  await pressText(page, 'Synth. SL/Target');
  await pressText(page, 'Save Changes');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  const ofCall = '//*[@role="row"][.//*[@col-id="derivativeType"]="CE"]';
  await enter(page, `::-p-xpath(${ofCall}//input[@aria-label="Synth. SL/Target"])`, '26000');

  await press(page, 'button[aria-label="Schedule Exit 100%"]');
  await page.waitForFunction(() => document.activeElement?.ariaLabel === 'Exit 100% Time');
  await page.keyboard.type('035900\n');
  await page.waitForSelector('::-p-text(Exit 100% at)');
};

/**
 * Arms a rule of every form and every level by hand, out of the market's reach. Only the timed entry comes due
 * during the day, at 10:01.
 */
export const armEveryRule = async ({ mainPage: page, sandbox: { market } }: Desktop): Promise<void> => {
  const { setAll, openTab } = entryRuleHands(page);
  // The entries wait for a dearer market, and `movePrices` will add five points to everything.
  market.setVolatility({ NIFTY: 0.08, SENSEX: 0.08 });
  // The forms take their figures from prices that move.
  const tremble = () => market.step({ NIFTY: 24_494 + Math.random(), SENSEX: 80_000 + Math.random() });
  const trembling = setInterval(tremble, 500);
  await setAll();
  await openTab('Straddle');
  await armForms(page);
  await armLevels(page);
  clearInterval(trembling);
};
