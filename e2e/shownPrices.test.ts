import type { Page } from 'puppeteer-core';
import { expect, it, onTestFinished } from 'vitest';
import { openDesktop } from './harness';
import { choose, click } from './mouse';
import { signIn } from './signIn';

/** Every option's price in the chain, and the price and the profit of each position whose row is in sight. */
const shownFigures = (page: Page) =>
  page.evaluate(() => {
    const isInSight = (row: Element) => {
      const { top, bottom } = row.getBoundingClientRect();
      return bottom > 0 && top < innerHeight;
    };
    const rows = [...document.querySelectorAll('section .ag-row:has([col-id=netQuantity])')].filter(
      isInSight,
    );
    return {
      options: [...document.querySelectorAll<HTMLElement>('[data-cell]')].map((cell) => ({
        option: cell.dataset.cell!.replace(/(\d+)(..)/, '$2 $1'),
        price: Number(cell.querySelector('.price')?.textContent),
      })),
      positions: rows.map((row) => {
        const textIn = (column: string) => row.querySelector(`[col-id=${column}]`)?.textContent ?? '';
        return {
          option: `${textIn('derivativeType')} ${textIn('strikePrice')}`,
          soldAt: Number(textIn('avgPrice')),
          price: Number(textIn('ltp')),
          gain: Number(textIn('pnl')),
        };
      }),
    };
  });

const changeTheme = async (page: Page) => {
  const press = (name: string) =>
    click(page, `::-p-xpath(//*[@aria-label="${name}" or self::button[.="${name}"]])`);
  await press('Settings');
  await press('Dark theme');
  await press('Save Settings');
};

it('shows each price beside its own option, however the rows are used anew', async () => {
  const desktop = await openDesktop();
  onTestFinished(desktop.stop);
  const { mainPage: page, sandbox } = desktop;
  await page.setViewport({ width: 1920, height: 900 });
  const client = sandbox.exchange.account('XTS1');
  const priceOf = (option: string) =>
    sandbox.market.price(sandbox.market.contract(`NIFTY 11AUG2026 ${option}`)!);
  for (let strike = 24_000; strike < 25_000; strike += 50)
    for (const type of ['CE', 'PE']) {
      const contract = sandbox.market.contract(`NIFTY 11AUG2026 ${type} ${strike}`)!;
      client.place({ contract, side: 'SELL', quantity: 65, limitPrice: 0, triggerPrice: 0, tag: '' });
    }
  await signIn(desktop, 1);

  const agreesWithMarket = async () => {
    const { options, positions } = await shownFigures(page);
    expect(options).toEqual(options.map(({ option }) => ({ option, price: priceOf(option) })));
    expect(positions).toEqual(
      positions.map(({ option, soldAt }) => {
        const price = priceOf(option);
        return { option, soldAt, price, gain: Number(((soldAt - price) * 65).toFixed(2)) };
      }),
    );
    return positions.length > 5;
  };
  const sell = '[aria-label="Sell Positions"]';
  const uses: [string, () => Promise<unknown>][] = [
    ['opening', async () => {}],
    ['sorting', () => click(page, `${sell} .ag-header-cell[col-id=pnl] .ag-header-cell-label`)],
    ['scrolling', () => page.evaluate(() => scrollBy({ top: 900, behavior: 'instant' }))],
    ['filtering', () => choose(page, `${sell} [role=combobox]`, '[role=listbox] [data-value=PE]')],
    ['scrolling back', () => page.evaluate(() => scrollBy({ top: -900, behavior: 'instant' }))],
    ['another theme', () => changeTheme(page)],
    ['reloading', () => page.reload()],
  ];
  for (const [place, [use, act]] of uses.entries()) {
    await act();
    // With prices that stand, and once more when they have moved.
    await expect.poll(agreesWithMarket, { message: use }).toBe(true);
    sandbox.market.step({ NIFTY: 24_500 + 3 * (place + 1) });
    await expect.poll(agreesWithMarket, { message: `${use}, and a move` }).toBe(true);
  }
});
