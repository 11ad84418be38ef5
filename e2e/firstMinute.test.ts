import { expect, it } from 'vitest';
import { enter, shownPositions } from './dayHands';
import { openDesktop, until } from './harness';
import { click, typeOver } from './mouse';
import { signIn } from './signIn';

it.each([
  { where: 'on paper', user: 0, copies: [] },
  {
    where: 'live, with a family that copies',
    user: 1,
    copies: ['XTS2', 'XTS3', 'ZERODHA1', 'UPSTOX1', 'KOTAK1', 'MULTITRADE1', 'GREEK1', 'KAMBALA1'],
  },
])('the first minute $where', async ({ user, copies }) => {
  const desktop = await openDesktop();
  const { mainPage: page, sandbox } = desktop;
  await page.setViewport({ width: 1920, height: 1080 });
  await signIn(desktop, user);
  const priceOf = (cell: string) =>
    page.$eval(`[data-cell="${cell}"] .price`, (price) => Number(price.textContent));
  const positions = () => shownPositions(page);

  const before = await until(() => priceOf('24500CE'));
  sandbox.market.step({ NIFTY: 24_520 });
  await until(async () => (await priceOf('24500CE')) > before);

  // Two lots: one of the accounts copies half of it.
  await typeOver(page, '::-p-xpath(//label[.="Quantity"]/..//input)', '130\n');
  await click(page, '[aria-label="Sell 24500 straddle"]');
  await expect.poll(positions).toEqual(['CE 24500 -130', 'PE 24500 -130']);
  await click(page, '[data-cell="24600CE"] .price');
  await page.keyboard.press('F1');
  await page.waitForFunction(() => document.activeElement?.matches('.MuiPopover-paper input'));
  await page.keyboard.press('Enter');
  await expect.poll(positions).toEqual(['CE 24500 -130', 'CE 24600 130', 'PE 24500 -130']);

  // Calls gain with the index: the stop loss of the sold one is reached.
  const level = Math.ceil(await priceOf('24500CE')) + 20;
  // Not key by key: a level that is begun and then left for a moment is taken as it stands.
  await enter(page, '.ag-row.CE [aria-label="SL"]', String(level));
  sandbox.market.step({ NIFTY: 24_530 });
  await page.waitForFunction(() => /^[+-]/.test(document.querySelector('.ag-row [col-id=pnl]')!.textContent));
  // The picture of the README: PAVONA_PICTURE names the file to which it goes.
  const path = process.env.PAVONA_PICTURE as `${string}.png` | undefined;
  if (path) await page.screenshot({ path });
  // The market goes on rising: a stop looks at a price when it has changed.
  let spot = 24_600;
  const afterTick = () => {
    sandbox.market.step({ NIFTY: spot++ });
    return positions();
  };
  await expect.poll(afterTick, { interval: 500 }).toEqual(['CE 24600 130', 'PE 24500 -130']);

  await click(page, '::-p-text(Order Book)');
  await expect.poll(() => page.evaluate(() => document.querySelectorAll('.ag-row').length)).toBe(4);
  // The straddle's legs leave side by side, so either may arrive first.
  const ordersAt = (code: string) =>
    sandbox.exchange
      .account(code)
      .orders.map(({ side, contract }) => `${side} ${contract.strike} ${contract.type}`)
      .sort();
  for (const code of copies)
    await expect
      .poll(() => ordersAt(code), { message: code })
      .toEqual(['BUY 24500 CE', 'BUY 24600 CE', 'SELL 24500 CE', 'SELL 24500 PE']);
  await desktop.stop();
});
