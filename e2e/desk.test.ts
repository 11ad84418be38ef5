import { statSync } from 'node:fs';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { RECEIVE } from '../src/shell/bridge';
import { findClipped } from './clipped';
import { isRedrawn, watchNotices } from './eyes';
import { type Desktop, openDesktop } from './harness';
import { click, typeOver } from './mouse';
import { signIn } from './signIn';

let desktop: Desktop;
let page: Page;

/** The longest names, prices and quantities, and enough rows to scroll. Lots below 0 are sold. */
const held: [symbol: string, lots: number][] = [
  ['SENSEX 29OCT2026 CE 76000', -40],
  ['BANKNIFTY 25AUG2026 CE 54000', -20],
  ['MIDCPNIFTY 25AUG2026 CE 13000', -10],
  ['ADANIPORTS 25AUG2026 CE 1360', -30],
  ...Array.from({ length: 26 }, (_, place): [string, number] => [
    `NIFTY 11AUG2026 ${place % 2 ? 'PE' : 'CE'} ${24_000 + 50 * place}`,
    -20,
  ]),
];

const enter = async (field: string, text: string) => {
  await typeOver(page, field, text);
  await page.keyboard.press('Enter');
};

beforeAll(async () => {
  desktop = await openDesktop();
  page = desktop.mainPage;
  await page.setViewport({ width: 1920, height: 1080 });
  const { exchange, market } = desktop.sandbox;
  const client = exchange.account('XTS1');
  client.funds *= 10;
  for (const [symbol, lots] of held) {
    const contract = market.contract(symbol)!;
    const quantity = -lots * contract.underlying.lotSize;
    client.place({ contract, side: 'SELL', quantity, limitPrice: 0, triggerPrice: 0, tag: '' });
  }
  market.step({ NIFTY: 24_512.35, SENSEX: 81_500 });
  await signIn(desktop, 1);
  await page.waitForFunction(() =>
    /^-\d{6}/.test(document.querySelector('.ag-cell[col-id=pnl]')?.textContent ?? ''),
  );
});
afterAll(() => desktop.stop());

const clippedAt = async (width: number, parts: string) => {
  await page.setViewport({ width, height: 2000 });
  await expect.poll(() => page.evaluate(findClipped, parts), { message: `at ${width}` }).toEqual([]);
};

it('keeps the bar, the column heads and the scroll bar in sight', async () => {
  await page.setViewport({ width: 1366, height: 768 });
  // Until all rows are drawn the page may be too short.
  await page.waitForFunction(() => {
    scrollTo(0, 800);
    return scrollY === 800;
  });
  const hidden = () =>
    page.$eval('[aria-label="Sell Positions"]', (panel) =>
      [
        '[aria-label="Filter positions"]',
        '.ag-header-cell[col-id=actions]',
        '.ag-body-horizontal-scroll',
      ].filter((name) => {
        const part = panel.querySelector(name)!;
        const { x, y, width, height } = part.getBoundingClientRect();
        return !part.contains(document.elementFromPoint(x + width / 2, y + height / 2));
      }),
    );
  await expect.poll(hidden).toEqual([]);
});

it('moves no button below the chain with a price, a scheduled exit or a ticked row', async () => {
  // What 1366 pixels come to at the zoom of a small screen.
  await page.setViewport({ width: 1707, height: 936 });
  await page.evaluate(() => scrollTo(0, 0));
  const places = () =>
    page.evaluate(() => {
      const top = document.querySelector('[role=tab][aria-label=Notifications]')!.getBoundingClientRect().top;
      const boxes = [...document.querySelectorAll('main button:not(table *)')].map((button) =>
        button.getBoundingClientRect(),
      );
      const isInSight = ({ y }: DOMRect) => y > top - 10 && y < innerHeight;
      return boxes.filter(isInSight).map(({ x, y, width }) => `${x} ${y} ${width}`);
    });
  // The page still answers to its new size.
  let before: string[] = [];
  const isSettled = async () => {
    const last = before;
    await isRedrawn(page);
    before = await places();
    return before.length > 8 * 20 && isDeepStrictEqual(before, last);
  };
  await expect.poll(isSettled, { interval: 500 }).toBe(true);
  const { market } = desktop.sandbox;
  const shownSum = () =>
    page.$eval('[aria-label="Sell Positions"]', (panel) => panel.firstElementChild!.textContent);
  for (const NIFTY of [24_011.1, 25_490, 24_512.35]) {
    const sum = await shownSum();
    market.step({ NIFTY });
    await expect.poll(shownSum).not.toBe(sum);
    expect(await places()).toEqual(before);
  }

  await click(page, '[aria-label="Schedule Exit 25%"]');
  await click(page, '::-p-xpath(//button[.="Set Time"])');
  await page.locator('::-p-text(Exit 25% at)').wait();
  await click(page, '.ag-row input[type=checkbox]');
  await page.locator('::-p-text(Exit Selected)').wait();
  expect(await places()).toEqual(before);
});

it('keeps a notice of any length in the footer, and shows it whole under the pointer', async () => {
  const message = 'Margin exceeds. '.repeat(50);
  const receive = (channel: string, text: string) =>
    (globalThis as unknown as Record<string, (messages: unknown[]) => void>)[channel]!([
      ['push', 'enqueue-snackbar', [{ message: text, options: { persist: true } }]],
    ]);
  await page.evaluate(receive, RECEIVE, message);
  const overhang = () =>
    page.$eval('.notistack-MuiContent', (notice) => {
      const footer = document.querySelector('footer')!.getBoundingClientRect();
      return Math.max(0, footer.top - notice.getBoundingClientRect().top);
    });
  await expect.poll(overhang).toBe(0);
  // The notice may still be coming to its place, and then slips away from the pointer.
  const isShownWhole = async () => {
    await page.mouse.move(0, 0);
    // On a slow machine a standing notice may have come before this one.
    await page.hover('.noticeText::-p-text(Margin exceeds)');
    const tooltip = page.locator(`[role=tooltip]::-p-text(${message.trim()})`).setTimeout(1000);
    return tooltip.wait().then(
      () => true,
      () => false,
    );
  };
  await expect.poll(isShownWhole).toBe(true);
  await click(page, '.notistack-MuiContent [aria-label=Close]');
});

it('keeps what a stop loss does on one line beside its level', async () => {
  await page.setViewport({ width: 1920, height: 1080 });
  await enter('.ag-row input[aria-label=SL]', '7080.45');
  await click(page, '.ag-row button[aria-label="SL quantity"]');
  await click(page, '::-p-xpath(//li[@role="menuitem"][.="1/2"])');
  const choices = '.ag-row .choices:has(+ [aria-pressed])';
  await expect.poll(() => page.$eval(choices, ({ textContent }) => textContent)).toBe('1/2Exit');
  const tops = () =>
    page.$$eval(`${choices} button`, (buttons) =>
      buttons.map((button) => button.getBoundingClientRect().top),
    );
  expect(new Set(await tops()).size).toBe(1);
});

it('cuts no figure at any width', async () => {
  await page.setViewport({ width: 1920, height: 2000 });
  await enter('.ag-row input[aria-label=SL]', '12080.45');
  await enter('.MuiTextField-root input[aria-label=SL]', '-15000000');
  await enter('input[aria-label="ATM SL"]', '1208.45');
  await enter('::-p-xpath(//label[.="Quantity"]/..//input)', '1300');
  await page.locator('button[aria-label="Exit 1300"]').wait();
  await click(page, 'thead input[type=checkbox]');
  const cards = '.MuiCard-root:has(input[aria-label="ATM SL"], .MuiTextField-root input[aria-label=SL])';
  for (const chain of ['Straddle', 'Strangle']) {
    await page.$eval(`[role=tab]::-p-text(${chain})`, (tab) => (tab as HTMLElement).click());
    // The chain's last column would cover figures if the chain had to scroll sideways.
    const hiddenWidth = () =>
      page.$eval(`div:has(> table[aria-label=${chain}])`, (area) => area.scrollWidth - area.clientWidth);
    for (const width of [1920, 1536, 1366, 1280, 960]) {
      await clippedAt(width, `header, tbody, .ag-row, ${cards}`);
      await expect.poll(hiddenWidth, { message: `${chain} at ${width}` }).toBe(0);
    }
  }

  for (const book of ['Order Book', 'Trade Book']) {
    await click(page, `[role=tab]::-p-text(${book})`);
    await page.locator('.ag-row ::-p-text(MIDCPNIFTY 25AUG2026)').wait();
    for (const width of [1920, 1280]) await clippedAt(width, '.ag-row');
  }
});

it('keeps "Place Order" in sight while the legs of a strategy scroll', async () => {
  await page.setViewport({ width: 1707, height: 936 });
  await page.evaluate(() => scrollTo(0, 0));
  for (const name of ['Prebuilt', 'Neutral', 'Iron Butterfly'])
    await click(page, `::-p-xpath(//button[.="${name}"])`);
  await page.locator('[aria-label="Leg 4"]').wait();
  const isInSight = () =>
    page.$eval('::-p-xpath(//button[.="Place Order"])', (button) => {
      button.closest('.MuiCard-root')!.scrollTop = 0;
      const { x, y, width, height } = button.getBoundingClientRect();
      return button.contains(document.elementFromPoint(x + width / 2, y + height / 2));
    });
  await expect.poll(isInSight).toBe(true);
});

it('is no browser: it has no way back, and takes neither its keys nor its menu', async () => {
  const session = await page.createCDPSession();
  const { entries } = await session.send('Page.getNavigationHistory');
  expect(entries.map(({ url }) => new URL(url).hash)).toEqual(['#/dashboard']);

  const reachBrowser = await page.evaluate(() => {
    const common = { bubbles: true, cancelable: true };
    return [
      new KeyboardEvent('keydown', { ...common, key: 'w', ctrlKey: true }),
      new MouseEvent('contextmenu', common),
      new MouseEvent('mouseup', { ...common, button: 3 }),
      new KeyboardEvent('keydown', { ...common, key: 'r', ctrlKey: true }),
    ].map((event) => document.body.dispatchEvent(event));
  });
  expect(reachBrowser).toEqual([false, false, false, true]);
});

it('names the file that a download has saved', async () => {
  const notice = await watchNotices(page);
  await click(page, '[role=tab]::-p-text(Positions)');
  await click(page, '[aria-label^="Download Positions"]');
  const path = (await notice('Saved to ')).replace('Saved to ', '');
  expect(statSync(path).size).toBeGreaterThan(0);
});

it('keeps its profile and its logs from the other users of the machine', () => {
  const paths = ['.', '../AppLogs', '../AppLogs/pavona.log'];
  const modes = paths.map((path) => statSync(join(desktop.userData, path)).mode & 0o777);
  expect(modes).toEqual([0o700, 0o700, 0o600]);
});
