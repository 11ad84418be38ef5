import type { KeyInput, Page } from 'puppeteer-core';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import type { TradingAccount } from '../sandbox';
import { pause } from '../src/model';
import { enter } from './dayHands';
import { type Desktop, openDesktop, until } from './harness';
import { click } from './mouse';
import { signIn } from './signIn';

let desktop: Desktop;
let page: Page;
let client: TradingAccount;

const LOT = 65;
/** A level that is being typed is saved after this long without a key. */
const IDLE_COMMIT_MS = 2500;
const option = (strike: string) => `NIFTY 11AUG2026 ${strike}`;

const hold = (strike: string, lots: number) => {
  const contract = desktop.sandbox.market.contract(option(strike))!;
  const side = lots > 0 ? 'BUY' : 'SELL';
  client.place({ contract, side, quantity: Math.abs(lots) * LOT, limitPrice: 0, triggerPrice: 0, tag: '' });
};

/** "BUY 65 24500 CE" for each order of the running test. */
let earlier = 0;
const orders = () =>
  client.orders
    .slice(earlier)
    .map(({ side, quantity, contract }) => `${side} ${quantity} ${contract.strike} ${contract.type}`);

/** Runs in the page: keeps it from saving a half-typed level when a busy machine is slow between two keys. */
const neverIdle = (idle: number) => {
  window.setTimeout = new Proxy(window.setTimeout, {
    apply: (start, _, [callback, delay, ...rest]) =>
      start(callback, delay === idle ? 3_600_000 : delay, ...rest),
  });
};

beforeAll(async () => {
  desktop = await openDesktop();
  page = desktop.mainPage;
  await page.setViewport({ width: 1920, height: 1600 });
  client = desktop.sandbox.exchange.account('XTS1');
  hold('CE 24600', -4);
  hold('PE 24400', -2);
  hold('CE 24800', 2);
  hold('PE 24200', -1);
  hold('PE 24200', 1);

  await signIn(desktop, 1);
  await until(() => page.$(stopField));
  await until(() => desktop.sandbox.orderStreams.isHeard(client));
  await page.evaluate(neverIdle, IDLE_COMMIT_MS);
});
beforeEach(() => {
  earlier = client.orders.length;
});
afterAll(async () => {
  await desktop.stop();
});

/** Selects something in the row of "CE 24600". */
const inRow = (panel: string, held: string, selector: string) => {
  const [type, strike] = held.split(' ');
  const row = `*[@role="row"][.//*[@col-id="derivativeType"]="${type}"][.//*[@col-id="strikePrice"]="${strike}"]`;
  return `::-p-xpath(//*[@aria-label="${panel}"]//${row}) ${selector}`;
};

const clickCell = (panel: string, held: string, column: string) =>
  click(page, inRow(panel, held, `[col-id=${column}]`));

const numberIn = (panel: string, held: string, column: string) =>
  page.$eval(inRow(panel, held, `[col-id=${column}]`), (cell) => Number(cell.textContent));

const stopField = inRow('Sell Positions', 'CE 24600', '[col-id=sl] input');
const stopText = () => page.$eval(stopField, (input) => (input as HTMLInputElement).value);

/** Takes the pointer off the rows, and waits until they have closed up. */
const leaveRows = async () => {
  await page.mouse.move(0, 0);
  await page.waitForFunction(
    () => !document.querySelector('section [style*="min-height: "].ag-grid-viewport'),
  );
};

const popover = () =>
  page.evaluate(() => {
    const paper = document.querySelector('.MuiPopover-paper');
    return paper && `${paper.querySelector('b')?.textContent} ${paper.querySelector('input')?.value}`;
  });

const press = (...keys: KeyInput[]) =>
  keys.reduce((last, key) => last.then(() => page.keyboard.press(key)), Promise.resolve());

it.each([
  ['Sell Positions', 'CE 24600', 'CE 24650', 'CE 24550'],
  ['Bought Positions', 'CE 24800', 'CE 24850', 'CE 24750'],
])('opens in %s what each key stands for', async (panel, held, away, close) => {
  await clickCell(panel, held, 'instrument');
  const named = (strike: string) => strike.split(' ').reverse().join(' ');
  const expected: [KeyInput, string][] = [
    ['+', `B ${named(held)}`],
    ['=', `B ${named(held)}`],
    ['F1', `B ${named(held)}`],
    ['-', `S ${named(held)}`],
    ['F2', `S ${named(held)}`],
    ['F3', `MA ${named(away)}`],
    ['F4', `MC ${named(close)}`],
  ];
  for (const [key, header] of expected) {
    await press(key);
    await expect.poll(popover, { message: key }).toMatch(new RegExp(`^${header} [\\d.]+ 65$`));
    await press('Escape');
    await expect.poll(popover).toBeNull();
  }
  expect(orders()).toEqual([]);
});

it('keeps the typed quantity when the key changes, and moves no more than the position has', async () => {
  await clickCell('Sell Positions', 'CE 24600', 'netQuantity');
  await press('F2', '1', '3', '0', 'F3');
  await expect.poll(popover).toMatch(/^MA 24650 CE [\d.]+ 130$/);
  await press('Enter');
  await expect.poll(orders).toEqual(['BUY 130 24600 CE', 'SELL 130 24650 CE']);

  await clickCell('Bought Positions', 'CE 24800', 'netQuantity');
  await press('F4', '9', '7', '5', 'Enter');
  const first = ['BUY 130 24600 CE', 'SELL 130 24650 CE'];
  await expect.poll(orders).toEqual([...first, 'BUY 130 24750 CE', 'SELL 130 24800 CE']);
});

it('loses no digit that is typed before the next frame', async () => {
  await clickCell('Sell Positions', 'CE 24600', 'netQuantity');
  const frames = await page.evaluateHandle(() => {
    const { requestAnimationFrame } = window;
    const held: FrameRequestCallback[] = [];
    window.requestAnimationFrame = (callback) => -held.push(callback);
    return () => {
      window.requestAnimationFrame = requestAnimationFrame;
      for (const callback of held) callback(performance.now());
    };
  });
  await press('F2', '1');
  await frames.evaluate((release) => release());
  await press('3', '0');
  await expect.poll(popover).toMatch(/^S 24600 CE [\d.]+ 130$/);
  await press('Escape');
  await expect.poll(popover).toBeNull();
});

it('leaves keys to the field of a cell, but for F1 to F4', async () => {
  const price = () => numberIn('Sell Positions', 'CE 24600', 'ltp');
  const level = String(Math.ceil(await until(price)) + 20);

  await click(page, stopField);
  await press('-', '+', '=');
  expect([await stopText(), await popover()]).toEqual(['0', null]);
  await click(page, stopField);
  await page.keyboard.type(level);
  await press('Escape');
  expect(await stopText()).toBe('0');

  await page.keyboard.type(level);
  await press('F1');
  await expect.poll(popover).toMatch(/^B 24600 CE/);
  await press('Escape');
  await expect.poll(stopText).toBe(level);
});

it('goes to the row above when the last one is closed', async () => {
  await leaveRows();
  await clickCell('Sell Positions', 'PE 24400', 'expiry');
  await press('F1', '1', '3', '0', 'Enter');
  await expect.poll(orders).toEqual(['BUY 130 24400 PE']);
  await expect
    .poll(() => page.evaluate(() => document.activeElement?.closest('.ag-row')?.textContent))
    .toContain('24600');
  expect(await page.evaluate(() => document.activeElement?.getAttribute('col-id'))).toBe('expiry');

  // When a stop loss has closed the chosen position, the next key trades no other.
  hold('PE 24000', -1);
  await clickCell('Sell Positions', 'PE 24000', 'expiry');
  hold('PE 24000', 1);
  await page.waitForSelector(inRow('Sell Positions', 'PE 24000', '[col-id=expiry]'), { hidden: true });
  await pause(500);
  await press('F1');
  expect(await popover()).toBeNull();
});

it('leaves the keys to the chain when the last row goes after a click there', async () => {
  hold('PE 24000', -1);
  await clickCell('Sell Positions', 'PE 24000', 'expiry');
  await click(page, 'tr[aria-current] [data-cell$=PE] .price');
  hold('PE 24000', 1);
  await page.waitForSelector('[aria-label="Sell Positions"] .ag-row.PE', { hidden: true });
  await press('F1');
  await expect.poll(popover).toContain('24500');
  await press('Escape');
  await expect.poll(popover).toBeNull();
  await click(page, 'header time');
});

it('keeps the keyboard and a half-typed stop loss with their position while rows come and go', async () => {
  const rowAbove = async (lots: number) => {
    hold('CE 25200', lots);
    const rows = () =>
      page.$$eval('.ag-cell[col-id=strikePrice]', (all) => all.map((each) => each.textContent));
    await expect.poll(async () => (await rows()).includes('25200')).toBe(lots < 0);
  };
  await click(page, stopField);
  await press('9', '9');
  await rowAbove(-1);
  await press('9');
  await rowAbove(1);
  await press('9', 'Enter');
  await expect.poll(stopText).toBe('9999');

  await rowAbove(-1);
  await press('F1');
  await expect.poll(popover).toMatch(/^B 24600 CE/);
  await press('Escape');
  await expect.poll(popover).toBeNull();

  // When the chosen position goes from the middle of the list, the keys trade no other.
  await leaveRows();
  await clickCell('Sell Positions', 'CE 25200', 'expiry');
  await rowAbove(1);
  await press('F1');
  expect(await popover()).toBeNull();
});

it('opens a closed position again', async () => {
  await leaveRows();
  const title = await page.waitForSelector('::-p-text(Closed Positions)');
  const { y } = (await title!.boundingBox())!;
  await click(page, '::-p-text(Closed Positions)');
  await page.waitForSelector('[aria-label="Closed Positions"] .ag-row');
  expect((await title!.boundingBox())!.y).toBe(y);
  await clickCell('Closed Positions', 'PE 24200', 'qty');
  for (const [key, letter] of [
    ['+', 'B'],
    ['=', 'B'],
    ['F1', 'B'],
    ['-', 'S'],
    ['F2', 'S'],
  ] as [KeyInput, string][]) {
    await press(key);
    await expect.poll(popover, { message: key }).toMatch(new RegExp(`^${letter} 24200 PE`));
    await press('Escape');
    await expect.poll(popover).toBeNull();
  }
  // Nor does it move while the pointer rests there: the next press might exit a position.
  const closed = await page.waitForSelector(inRow('Closed Positions', 'PE 24200', '[col-id=qty]'));
  const place = async () => (await closed!.boundingBox())!.y;
  const before = await place();
  await pause(1100);
  hold('CE 25200', -1);
  await page.waitForSelector(inRow('Sell Positions', 'CE 25200', '[col-id=expiry]'));
  expect(await place()).toBe(before);
  hold('CE 25200', 1);

  earlier = client.orders.length;
  await press('F3', 'F2', 'Enter');
  await expect.poll(orders).toEqual(['SELL 65 24200 PE']);
});

const quantityOf = (panel: string, held: string) => numberIn(panel, held, 'netQuantity');

it('exits, adds to and moves a position with one press', async () => {
  hold('CE 24700', -4);
  hold('PE 24300', 4);
  earlier = client.orders.length;
  const presses: [held: string, button: string, left: number, orders: string[]][] = [
    ['CE 24700', 'Exit 1/2', -130, ['BUY 130 24700 CE']],
    ['CE 24700', 'Add 1', -260, ['SELL 130 24700 CE']],
    ['CE 24700', 'Move Away 1/4', -195, ['BUY 65 24700 CE', 'SELL 65 24750 CE']],
    ['CE 24700', 'Move Close 65', -130, ['BUY 65 24700 CE', 'SELL 65 24650 CE']],
    ['CE 24700', 'Move To 65', -65, ['BUY 65 24700 CE', 'SELL 65 24850 CE']],
    ['PE 24300', 'Exit 65', 195, ['SELL 65 24300 PE']],
    ['PE 24300', 'Move Away 65', 130, ['BUY 65 24250 PE', 'SELL 65 24300 PE']],
  ];
  const expected: string[] = [];
  for (const [held, button, left, placed] of presses) {
    const panel = held.startsWith('CE') ? 'Sell Positions' : 'Bought Positions';
    await click(page, inRow(panel, held, `button[aria-label="${button}"]`));
    expected.push(...placed);
    await expect.poll(orders, { message: button }).toEqual(expected);
    await expect.poll(() => quantityOf(panel, held), { message: button }).toBe(left);
  }
  // After a press the keyboard is with the row, and not with the button.
  await press('F2');
  await expect.poll(popover).toMatch(/^S 24300 PE/);
  await press('Escape');
});

it('moves no row of either table while the pointer is over one', async () => {
  const places = () =>
    page.$$eval('section .ag-row:has([col-id=strikePrice])', (all) =>
      Object.fromEntries(
        all.map((row) => [
          row.querySelector('[col-id=strikePrice]')!.textContent,
          row.getBoundingClientRect().top,
        ]),
      ),
    );
  await leaveRows();
  hold('PE 24050', 1);
  await page.waitForSelector(inRow('Bought Positions', 'PE 24050', '[col-id=actions]'));
  await clickCell('Bought Positions', 'PE 24050', 'expiry');
  const before = await places();
  for (const strike of ['25100', '25150', '25200']) {
    hold(`CE ${strike}`, -1);
    await page.waitForSelector(inRow('Sell Positions', `CE ${strike}`, '[col-id=actions]'));
    expect(await places()).toMatchObject(before);
  }
  // The last one has to be scrolled to.
  earlier = client.orders.length;
  for (const strike of ['25100', '25150', '25200']) {
    await click(page, inRow('Sell Positions', `CE ${strike}`, 'button[aria-label="Exit 1"]'));
    await expect.poll(() => orders().at(-1)).toBe(`BUY 65 ${strike} CE`);
  }
});

const closeAll = async () => {
  await leaveRows();
  for (const [option, quantity] of Object.entries(client.holdings())) {
    const [, , ...held] = option.split(' ');
    hold(held.join(' '), -quantity / LOT);
  }
  await page.waitForFunction(() => !document.querySelector('section .ag-row'));
};

it('hides no position that comes while the pointer rests', async () => {
  await closeAll();
  hold('CE 24600', -1);
  await clickCell('Sell Positions', 'CE 24600', 'expiry');
  for (const strike of ['25100', '25150', '25200']) hold(`CE ${strike}`, -1);
  await page.waitForSelector(inRow('Sell Positions', 'CE 25200', '[col-id=expiry]'));
  hold('PE 24050', 1);
  const isSeen = (panel: string, held: string) =>
    page.$eval(inRow(panel, held, '[col-id=expiry]'), (cell) => {
      const { left, top } = cell.getBoundingClientRect();
      return cell.contains(document.elementFromPoint(left + 5, top + 5));
    });
  await expect.poll(() => isSeen('Bought Positions', 'PE 24050')).toBe(true);
  for (const strike of ['25100', '25150', '25200'])
    await expect.poll(() => isSeen('Sell Positions', `CE ${strike}`)).toBe(true);

  await clickCell('Bought Positions', 'PE 24050', 'expiry');
  for (const strike of [25_200, 25_250, 25_300]) {
    hold(`CE ${strike}`, 1);
    hold(`CE ${strike + 50}`, -1);
    await page.waitForSelector(inRow('Sell Positions', `CE ${strike + 50}`, '[col-id=expiry]'));
  }
  await expect.poll(() => isSeen('Sell Positions', 'CE 25350')).toBe(true);
  // More positions may come at once than there is room for.
  const come = [24_100, 24_150, 24_200, 24_250, 24_300, 24_350, 24_400, 24_450].map(
    (strike) => `PE ${strike}`,
  );
  const seen = () => Promise.all(come.map((held) => isSeen('Sell Positions', held)));
  for (const held of come) hold(held, -1);
  await page.waitForSelector('h6[data-cut-off]');
  await expect
    .poll(async () => {
      const title = await page.$eval('h6[data-cut-off]', (each) => each.getAttribute('data-cut-off'));
      return title === `${(await seen()).filter((each) => !each).length} more below`;
    })
    .toBe(true);
  expect(await page.evaluate(() => document.querySelector('.ag-row:hover')?.textContent)).toContain('24050');
  await leaveRows();
  expect(await seen()).not.toContain(false);
});

it('pushes no row down while the pointer crosses others on its way there', async () => {
  await closeAll();
  hold('CE 24600', -1);
  hold('PE 24050', 1);
  const place = async () => {
    const row = await page.waitForSelector(inRow('Bought Positions', 'PE 24050', '[col-id=expiry]'));
    return (await row!.boundingBox())!.y;
  };
  await place();
  await clickCell('Sell Positions', 'CE 24600', 'expiry');
  const before = await place();
  const moving = await page.evaluateHandle(() => {
    const over = () =>
      document
        .querySelector('.ag-cell:hover')!
        .dispatchEvent(new PointerEvent('pointerover', { bubbles: true }));
    over();
    return setInterval(over, 100);
  });
  for (const strike of ['25100', '25150', '25200', '25250']) hold(`CE ${strike}`, -1);
  await page.waitForSelector('h6[data-cut-off]');
  expect(await place()).toBe(before);
  // Where the pointer rests, all is shown.
  await moving.evaluate((timer) => clearInterval(timer));
  await page.waitForSelector('h6[data-cut-off]', { hidden: true });
  expect(await place()).toBeGreaterThan(before);
});

it('has nothing to press where a position has just gone', async () => {
  await leaveRows();
  hold('CE 25500', -1);
  const exit = (held: string) => inRow('Sell Positions', held, 'button[aria-label="Exit 1"]');
  const { x, y } = (await (await page.waitForSelector(exit('CE 25500')))!.clickablePoint())!;
  await clickCell('Bought Positions', 'PE 24050', 'expiry');
  hold('CE 25500', 1);
  hold('CE 25550', -1);
  await page.waitForSelector(exit('CE 25550'));
  earlier = client.orders.length;
  await page.mouse.click(x, y, { count: 2 });
  await click(page, exit('CE 25550'));
  await expect.poll(orders).toEqual(['BUY 65 25550 CE']);
});

it('trades the ticked rows together, and forgets them when they are closed', async () => {
  hold('CE 25000', -2);
  hold('PE 24000', 1);
  earlier = client.orders.length;
  for (const [panel, held] of [
    ['Sell Positions', 'CE 25000'],
    ['Bought Positions', 'PE 24000'],
  ] as const) {
    await click(page, inRow(panel, held, 'input[type=checkbox]'));
  }
  await enter(page, '[aria-label="Quantity to match"]', '195');
  await click(page, '::-p-xpath(//button[.="Selected Match"])');
  await expect.poll(() => orders().toSorted()).toEqual(['BUY 130 24000 PE', 'SELL 65 25000 CE']);
  await expect.poll(() => quantityOf('Sell Positions', 'CE 25000')).toBe(-195);
  await expect.poll(() => quantityOf('Bought Positions', 'PE 24000')).toBe(195);

  earlier = client.orders.length;
  await click(page, '::-p-xpath(//button[.="Exit Selected"])');
  await expect.poll(() => orders().toSorted()).toEqual(['BUY 195 25000 CE', 'SELL 195 24000 PE']);
  await page.waitForSelector('::-p-xpath(//section//button[.="Exit"])');
});

it('does not scroll by itself when positions go, for the pointer may be over the option chain', async () => {
  await closeAll();
  await click(page, '::-p-text(Closed Positions)');
  await page.waitForSelector('[aria-label="Closed Positions"] .ag-row', { hidden: true });
  const come = ['CE 24600', 'CE 24650', 'CE 24700', 'CE 24750', 'CE 24800', 'CE 24850'];
  for (const held of [...come, 'PE 24400']) hold(held, -1);
  hold('PE 24050', 1);
  await page.waitForSelector(inRow('Bought Positions', 'PE 24050', '[col-id=expiry]'));
  await page.setViewport({ width: 1366, height: 768 });
  await pause(500);
  const scrolled = await page.evaluate(() => {
    scrollTo({ top: document.documentElement.scrollHeight, behavior: 'instant' });
    return scrollY;
  });
  expect(scrolled).toBeGreaterThan(0);
  await pause(100);
  for (const held of come) hold(held, 1);
  for (const held of come)
    await page.waitForSelector(inRow('Sell Positions', held, '[col-id=expiry]'), { hidden: true });
  await pause(100);
  expect(await page.evaluate(() => scrollY)).toBe(scrolled);
});

it('shows at once what is open when the page loads, though the pointer moves', async () => {
  await page.evaluateOnNewDocument(() => {
    setInterval(() => dispatchEvent(new PointerEvent('pointermove')), 100);
  });
  for (const strike of ['24600', '24650', '24700', '24750', '24800']) hold(`CE ${strike}`, -1);
  await page.reload();
  await page.waitForSelector(inRow('Sell Positions', 'CE 24600', '[col-id=expiry]'));
  await pause(500);
  expect(await page.$('h6[data-cut-off]')).toBeNull();
});

it('shows at once what the trader lets through his filter, though the pointer moves', async () => {
  const rows = () => page.$$eval('section .ag-row', (all) => all.length);
  const before = await rows();
  const switchAll = async () => {
    await click(page, '[aria-label="Filter positions"]');
    await click(page, 'input[aria-label="ALL"]');
    await click(page, '::-p-xpath(//button[.="SAVE"])');
  };
  await switchAll();
  await expect.poll(rows).toBe(0);
  await switchAll();
  await expect.poll(rows).toBe(before);
  await pause(500);
  expect(await page.$('h6[data-cut-off]')).toBeNull();
});

it('shows at once what is sold while nothing is bought, and pushes down no row that is, though the pointer moves', async () => {
  hold('PE 24050', -1);
  await page.reload();
  await clickCell('Sell Positions', 'CE 24600', 'expiry');
  const sell = async (strike: string) => {
    hold(`CE ${strike}`, -1);
    await page.waitForSelector(inRow('Sell Positions', `CE ${strike}`, '[col-id=expiry]'));
  };
  for (const strike of ['24850', '24900', '24950', '25000']) await sell(strike);
  expect(await page.$('h6[data-cut-off]')).toBeNull();

  hold('PE 24050', 1);
  const bought = await page.waitForSelector(inRow('Bought Positions', 'PE 24050', '[col-id=expiry]'));
  const { y } = (await bought!.boundingBox())!;
  await sell('25050');
  await page.waitForSelector('h6[data-cut-off]');
  expect((await bought!.boundingBox())!.y).toBe(y);
});
