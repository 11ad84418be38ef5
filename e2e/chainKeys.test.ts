import type { KeyInput, Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { TradingAccount } from '../sandbox';
import { type Desktop, openDesktop } from './harness';
import { click } from './mouse';
import { signIn } from './signIn';

const LOT = 65;
const QUANTITY_FIELD = '::-p-xpath(//label[.="Quantity"]/..//input)';

let desktop: Desktop;
let page: Page;
let primary: TradingAccount;

const openTab = (name: string) => click(page, `::-p-xpath(//*[@role="tab"][.="${name}"])`);
const keys = async (...names: KeyInput[]) => {
  for (const name of names) await page.keyboard.press(name);
};
const select = (cell: string) => click(page, `[data-cell="${cell}"] .price`);
const selected = () => page.$eval('td[aria-current]', (cell) => (cell as HTMLElement).dataset.cell);
/** What the open popover trades, with the quantity in its field; nothing without one. */
const popover = () =>
  page.evaluate(() => {
    const paper = document.querySelector<HTMLElement>('.MuiPopover-paper');
    return (
      paper && `${paper.textContent.split(' ').slice(0, 3).join(' ')} ${paper.querySelector('input')?.value}`
    );
  });
const ordersSince = (before: number) =>
  primary.orders.slice(before).map(({ side, quantity, contract }) => {
    const [, , type, strike] = contract.symbol.split(' ');
    return `${side} ${quantity} ${strike} ${type}`;
  });

beforeAll(async () => {
  desktop = await openDesktop();
  page = desktop.mainPage;
  await page.setViewport({ width: 1280, height: 720 });
  await signIn(desktop, 1);
  [primary] = [...desktop.sandbox.exchange.accounts.values()] as [TradingAccount];
});
afterAll(() => desktop.stop());

it('the arrows move through the straddles and stop at the edges', async () => {
  await select('24500PE');
  await click(page, '[aria-label="Sell 24500 CE"]');
  await expect.poll(() => ordersSince(0)).toEqual(['SELL 65 24500 CE']);
  expect(await selected()).toBe('24500PE');
  await keys('ArrowUp', 'ArrowLeft', 'ArrowLeft', 'ArrowDown', 'ArrowDown');
  expect(await selected()).toBe('24550CE');
  await keys(...Array<KeyInput>(30).fill('ArrowDown'));
  expect(await selected()).toBe('25000CE');
  await expect
    .poll(() =>
      page.$eval('td[aria-current]', (cell) => {
        const area = cell.closest('table')!.parentElement!.getBoundingClientRect();
        return cell.getBoundingClientRect().bottom <= area.bottom + 1;
      }),
    )
    .toBe(true);
  await keys('ArrowRight', 'ArrowRight');
  expect(await selected()).toBe('25000PE');
  await openTab('Trade Book');
  expect(await page.$('td[aria-current]')).toBeNull();
  await keys('F1');
  expect(await popover()).toBeNull();
});

it.each<[KeyInput, 'B' | 'S']>([
  ['+', 'B'],
  ['=', 'B'],
  ['F1', 'B'],
  ['-', 'S'],
  ['F2', 'S'],
])('%s asks how many to trade, Enter trades them', async (key, letter) => {
  await select('24600CE');
  const before = primary.orders.length;
  await keys(key);
  await expect.poll(popover).toBe(`${letter} 24600 CE ${LOT}`);
  await page.waitForFunction(() => document.activeElement?.matches('.MuiPopover-paper input'));
  await page.keyboard.type('140');
  await keys('Enter');
  await expect.poll(() => ordersSince(before)).toEqual([`${letter === 'B' ? 'BUY' : 'SELL'} 130 24600 CE`]);
  await expect.poll(popover).toBeNull();
  expect(await selected()).toBe('24600CE');
});

it('the keys work inside the popover, and Escape leaves without an order', async () => {
  await select('24450PE');
  const before = primary.orders.length;
  await keys('+');
  await page.waitForFunction(() => document.activeElement?.matches('.MuiPopover-paper input'));
  await page.keyboard.type('195');
  await keys('-');
  expect(await popover()).toBe('S 24450 PE 195');
  await keys('=');
  expect(await popover()).toBe('B 24450 PE 195');
  await keys('F2');
  expect(await popover()).toBe(`S 24450 PE ${LOT}`);
  await keys('Escape');
  await expect.poll(popover).toBeNull();
  expect(primary.orders).toHaveLength(before);
});

it('what is typed into a field stays there, F1 and F2 excepted', async () => {
  await select('24500CE');
  await page.focus(QUANTITY_FIELD);
  await keys('-', 'ArrowUp');
  expect(await popover()).toBeNull();
  expect(await selected()).toBe('24500CE');
  await keys('F1');
  await expect.poll(popover).toBe(`B 24500 CE ${2 * LOT}`);
  await keys('Escape');
  await page.$eval(QUANTITY_FIELD, (field) => (field as HTMLElement).blur());
});

it('the keys move through the strangles and trade them', async () => {
  await openTab('Strangle');
  await select('24600CE');
  await keys('ArrowUp', 'ArrowUp', 'ArrowDown', 'ArrowDown', 'ArrowRight');
  expect(await selected()).toBe('24350PE');
  const before = primary.orders.length;
  await keys('F2');
  await page.waitForFunction(() => document.activeElement?.matches('.MuiPopover-paper input'));
  await page.keyboard.type('65');
  await keys('Enter');
  await expect.poll(() => ordersSince(before)).toEqual(['SELL 65 24350 PE']);
  await expect.poll(popover).toBeNull();
  await keys('ArrowLeft');
  expect(await selected()).toBe('24650CE');
});

it.each([
  ['KeyS', 'SENSEX'],
  ['KeyN', 'NIFTY'],
] as const)('Alt and %s choose %s, out of a field too', async (key, underlying) => {
  await page.focus(QUANTITY_FIELD);
  await page.keyboard.down('Alt');
  await keys(key);
  await page.keyboard.up('Alt');
  await page.locator(`[aria-label="Select instrument"]::-p-text(${underlying})`).wait();
});
