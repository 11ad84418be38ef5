import { mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest';
import { isRedrawn, watchNotices } from './eyes';
import { type Desktop, openDesktop, openPlainBrowser, removeFolder, until } from './harness';
import { choose as chooseIn, click as clickOn } from './mouse';
import { signIn } from './signIn';
import { storeIndexDay, storeMtmDay } from './storedDay';

/**
 * Just before the sandbox's clock starts. A post tells of five-minute bars, whose extremes depend on where they begin.
 */
const STORED_UNTIL = new Date('2026-08-10T09:59:00').getTime();

let desktop: Desktop;
let page: Page;
const downloads = mkdtempSync(join(tmpdir(), 'pavona-downloads-'));

beforeAll(async () => {
  desktop = await openDesktop({ sandbox: { tickEvery: 300 } });
  const { sandbox, browser } = desktop;
  page = desktop.mainPage;
  const contract = sandbox.market.contract('NIFTY 11AUG2026 CE 24500')!;
  sandbox.exchange
    .account('XTS1')
    .place({ contract, side: 'SELL', quantity: 65, limitPrice: 0, triggerPrice: 0, tag: '' });
  const session = await browser.target().createCDPSession();
  await session.send('Browser.setDownloadBehavior', { behavior: 'allow', downloadPath: downloads });
  await browser
    .defaultBrowserContext()
    .overridePermissions(new URL(page.url()).origin, ['clipboard-read', 'clipboard-sanitized-write']);
  await page.setViewport({ width: 1920, height: 1080 });
  await signIn(desktop, 1);
  await storeMtmDay(page, 1, STORED_UNTIL, 3000);
  await storeIndexDay(page, sandbox.clock.now(), 45);
});
afterAll(async () => {
  await desktop.stop();
  await removeFolder(downloads);
});

const click = async (window: Page, label: string) => {
  await window.bringToFront();
  await clickOn(window, `[aria-label="${label}"]`);
};

const choose = async (window: Page, select: string, value: string) => {
  await window.bringToFront();
  await chooseIn(window, `[aria-label="${select}"]`, `[role=option][data-value="${value}"]`);
};

const figure = (window: Page, label: string) =>
  window.$$eval(
    'dt',
    (labels, label) => labels.find((one) => one.textContent === label)?.nextSibling?.textContent,
    label,
  );

const rupees = async (window: Page, label: string) =>
  Number((await figure(window, label))?.replace(/,/g, ''));

/** Waits until `read` has given two different answers. */
const moves = async (read: () => Promise<unknown>) => {
  const before = await until(read);
  await until(async () => (await read()) !== before);
};

/** Does something that copies, and answers the width of the PNG picture that the clipboard then holds. */
const copiedWidth = async (window: Page, copy: () => Promise<void>) => {
  await window.bringToFront();
  // The clipboard is closed to a window until the focus has come.
  await until(() => window.evaluate(() => navigator.clipboard.writeText('something else').then(() => true)));
  await copy();
  return until(() =>
    window.evaluate(async () => {
      const [item] = await navigator.clipboard.read();
      return (await createImageBitmap(await item!.getType('image/png'))).width;
    }),
  );
};

const expectDownload = async (name: RegExp) => {
  const file = await until(() => readdirSync(downloads).find((file) => name.test(file)));
  await until(() => readFileSync(join(downloads, file)).toString('latin1', 1, 4) === 'PNG');
};

const postOf = (address: string) => {
  expect(address).toContain(`${desktop.sandbox.url}/x/intent/tweet?text=`);
  return new URL(address).searchParams.get('text');
};
const postOfTheDay =
  /\n\n💰 MTM : .*\n🚀 High: \+₹1\d,.*\n🔻 Low : -₹1\d,.*\n\n@PavonaSandbox #Pavona #Trading #Options$/;

it('shows the MTM of the day in its window, follows it and shares it', async () => {
  await click(page, 'MTM History Graph');
  const window = await desktop.window('mtmChartWindow');
  const high = await until(async () => (await rupees(window, 'High')) > 10_000 && figure(window, 'High'));
  await moves(() => figure(window, 'Current MTM'));

  await choose(window, 'Account', '2');
  await until(async () => (await figure(window, 'High')) === '-');
  await choose(window, 'Account', '1');
  await window.reload();
  await until(async () => (await figure(window, 'High')) === high);
  await moves(() => figure(window, 'Current MTM'));

  await click(window, 'Download image');
  await expectDownload(/^mtm chart XTS1 2026-08-\d\dT.*Z\.png$/);
  expect(await copiedWidth(window, () => click(window, 'Share to X (Twitter)'))).toBeGreaterThan(500);
  expect(postOf(await until(() => desktop.openedAddresses()[0]))).toMatch(postOfTheDay);
  await window.close();
});

it('shares from the MTM card, and does not claim a copy that has failed', async () => {
  const share = () => click(page, 'Share PnL to X (Twitter)');
  expect(await copiedWidth(page, share)).toBe(700);
  await page.locator('::-p-text(5-Min MTM Graph Copied to Clipboard!)').wait();
  await clickOn(page, '[role=dialog] ::-p-text(Cancel)');

  await page.evaluate(() => {
    navigator.clipboard.write = () => Promise.reject(new Error('denied'));
  });
  await share();
  await page.locator('::-p-text(The graph could not be copied.)').wait();
  expect(await page.$$('.tv-lightweight-charts')).toEqual([]);
  const earlier = desktop.openedAddresses().length;
  await clickOn(page, '::-p-text(Continue to Twitter)');
  expect(postOf(await until(() => desktop.openedAddresses()[earlier]))).toMatch(postOfTheDay);
});

it('follows the spots and the straddles in their window', async () => {
  // A new minute would shift the bars under the pointer.
  desktop.sandbox.clock.stand();
  onTestFinished(() => desktop.sandbox.clock.run());
  await click(page, 'Spot Table');
  const window = await desktop.window('spotWindow');
  await moves(() => window.$eval('tbody tr', (row) => !row.textContent.includes('--') && row.textContent));
  await clickOn(window, '::-p-text(Straddle Chart)');
  await moves(() =>
    window.$eval('[title="Spot Price"] b', ({ textContent }) => textContent !== '-' && textContent),
  );

  // A stored minute lies under the pointer, also beside a scale on the left.
  await clickOn(window, 'label ::-p-text(All)');
  await isRedrawn(window);
  await window.keyboard.down('Shift');
  await window.mouse.move(750, 300);
  await window.mouse.down();
  await window.mouse.move(810, 250);
  await window.mouse.up();
  await window.keyboard.up('Shift');
  await window.locator('::-p-text(10 bars \\(10m\\))').wait();
  await window.mouse.move(700, 320, { steps: 3 });
  await window.locator('[role=tooltip] ::-p-text(Straddle Price)').wait();
  await window.mouse.click(700, 320);
  await window.waitForSelector('[aria-label=Measure]', { hidden: true });

  expect(await copiedWidth(window, () => click(window, 'Copy Image'))).toBeGreaterThan(500);
  await choose(window, 'Layout', '1*3');
  await click(window, 'More actions');
  await clickOn(window, '::-p-text(Download Image)');
  await expectDownload(/^NIFTY_straddle_chart_2026-08-\d\d\.png$/);

  await click(page, 'Straddle & Spot Chart');
  await until(async () => (await window.$$('section')).length === 1);
  await window.close();
});

it('arranges the columns, and says so when that is not saved', async () => {
  const firstColumns = () =>
    page.$$eval('[aria-label="Sell Positions"] .ag-header-cell', (cells) =>
      cells
        .sort((one, other) => one.getBoundingClientRect().x - other.getBoundingClientRect().x)
        .slice(1, 4)
        .map((cell) => cell.getAttribute('col-id'))
        .join(),
    );
  const saved = () => desktop.sandbox.accountService.store.users.get(2)!.settings.positions_table_columns;

  const notice = await watchNotices(page);
  await click(page, 'Customize Columns');
  await clickOn(page, '[role=dialog] ::-p-text(Strike Price)');
  await click(page, 'CE first');
  await page.focus('[aria-label="Move Index"]');
  for (const [key, said] of [
    ['Space', 'lifted'],
    ['ArrowDown', 'moved'],
    ['Space', 'dropped'],
  ] as const) {
    await page.keyboard.press(key);
    await page.waitForFunction(
      (said) => document.querySelector('[id^=rfd-announcement]')?.textContent.includes(said),
      {},
      said,
    );
  }
  await clickOn(page, '::-p-text(Save Changes)');
  await until(async () => (await firstColumns()) === 'expiry,instrument,derivativeType');
  expect(JSON.parse(await until(saved)).slice(2, 4)).toEqual([
    { field: 'strikePrice', headerName: 'Strike Price', minWidth: 70, hide: true },
    { field: 'derivativeType', headerName: 'CE/PE', minWidth: 40, hide: false, sort: 1 },
  ]);

  desktop.sandbox.faults.set('pavona', {
    kind: 'refuse',
    on: 'POST /pavona/settings',
    message: 'Not now',
    times: 1,
  });
  // The button stands over every book.
  await clickOn(page, '[role=tab]::-p-text(Trade Book)');
  await click(page, 'Customize Columns');
  await clickOn(page, '::-p-text(Reset Changes)');
  await notice('Save Settings failed. Not now');
  await expect.poll(firstColumns).toBe('expiry,instrument,derivativeType');
  await clickOn(page, '::-p-text(Reset Changes)');
  await until(async () => (await firstColumns()) === 'instrument,expiry,strikePrice');
  expect(saved()).toBeUndefined();

  await clickOn(page, '[aria-label=Notifications] .MuiBadge-colorError');
  await page.locator('td::-p-text(Save Settings failed. Not now)').wait();
});

it('shows the MTM in a popup of a plain browser, with the page’s styles', async () => {
  const plain = await openPlainBrowser(desktop.sandbox);
  try {
    await signIn({ mainPage: plain.page }, 1);
    await storeMtmDay(plain.page, 1, STORED_UNTIL, 3000);
    const opened = new Promise<Page | null>((resolve) => plain.page.once('popup', resolve));
    await click(plain.page, 'MTM History Graph');
    const popup = (await opened)!;
    await until(async () => (await rupees(popup, 'High')) > 10_000);
    await moves(() => popup.$eval('canvas', (canvas) => canvas.toDataURL()));
    expect(await figure(popup, 'Broker')).toBe('XTS1');
    expect(await popup.$eval('.MuiCard-root', (card) => getComputedStyle(card).display)).toBe('flex');

    await click(popup, 'Share to X (Twitter)');
    const post = await until(() =>
      plain.page
        .browser()
        .targets()
        .find((target) => target.url().includes('/intent/')),
    );
    expect(postOf(post.url())).toMatch(postOfTheDay);
  } finally {
    await plain.stop();
  }
});
