import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { OneWayChannels, PushChannels, RequestChannels } from '../src/shell';
import { findClipped } from './clipped';
import { isRedrawn, isUncovered } from './eyes';
import { type Desktop, openDesktop, until } from './harness';

let desktop: Desktop;
beforeAll(async () => {
  desktop = await openDesktop();
});
afterAll(() => desktop?.stop());

const send = <Name extends keyof OneWayChannels>(page: Page, name: Name, ...values: OneWayChannels[Name]) =>
  page.evaluate((channel, all) => ipcBridge?.send(channel as never, ...(all as never)), name, values);

const invoke = <Name extends keyof RequestChannels>(
  page: Page,
  name: Name,
  ...values: Parameters<RequestChannels[Name]>
) => page.evaluate((channel, all) => ipcBridge?.invoke(channel as never, ...(all as never)), name, values);

type Push = [name: keyof PushChannels, ...values: unknown[]];
declare global {
  var heard: Push[];
}

/** Notes the pushes of these channels; run in the page. */
const listen = (names: string[]) => {
  globalThis.heard = [];
  const start = () => {
    for (const name of names as (keyof PushChannels)[])
      ipcBridge?.on(name, (_, ...values) => void globalThis.heard.push([name, ...(values as unknown[])]));
  };
  // In a new document this may run before the bridge does.
  if (document.readyState === 'loading') document.addEventListener('readystatechange', start, { once: true });
  else start();
};
const isHeard = (page: Page, push: Push) =>
  until(async () => {
    const heard = await page.evaluate(() => globalThis.heard);
    expect(heard).toContainEqual(push);
    return true;
  });

it('opens the four windows, feeds them, hears their actions and lets them close', async () => {
  const { mainPage } = desktop;
  await mainPage.evaluate(listen, ['auto-reconcile', 'mtmhistory-selected-broker', 'enqueue-snackbar']);
  const theme = 'dark';

  const payoffData = { theme, instrument: 'NIFTY', instrumentQuotes: { NIFTY: 24500 } } as const;
  await send(mainPage, 'open-window-b', payoffData);
  const payoff = await desktop.window('secondWindow');
  const spotData = { theme, atmValues: {}, instrumentQuotes: {}, initialTab: 1 } as const;
  await send(mainPage, 'open-spot-window', spotData);
  const spot = await desktop.window('spotWindow');
  await send(mainPage, 'open-position-window', { theme, brokerData: [] });
  const positions = await desktop.window('brokerPositions');
  await send(mainPage, 'open-mtmhistory-window', { theme, data: [{ timestamp: 1, mtm: -2.5 }] });
  const mtm = await desktop.window('mtmChartWindow');
  expect(new URL(spot.url()).search).toBe('?initialTab=1&selectedSymbol=NIFTY');

  const windows: [Page, (keyof PushChannels)[], Push][] = [
    [payoff, ['winB_theme', 'receive-in-window-b'], ['winB_theme', payoffData]],
    [
      spot,
      ['spotWindow_theme', 'receive-in-spot-window'],
      ['spotWindow_theme', { ...spotData, selectedSymbol: 'NIFTY' }],
    ],
    [
      positions,
      ['positionWindow', 'receive-in-position-window', 'enqueue-snackbar'],
      ['positionWindow', { theme, brokerData: [] }],
    ],
    [
      mtm,
      ['mtmChartWindow_data', 'receive-in-mtmhistory-window'],
      ['mtmChartWindow_data', { theme, data: [{ timestamp: 1, mtm: -2.5 }] }],
    ],
  ];
  for (const [page, names, start] of windows) {
    await isUncovered(page);
    await page.evaluateOnNewDocument(listen, names);
    await page.reload({ waitUntil: 'domcontentloaded' });
    await isHeard(page, start);
  }

  const live = { positions: [], instrumentQuotes: { NIFTY: 24510 } };
  await send(mainPage, 'window-b-positions', live);
  await isHeard(payoff, ['receive-in-window-b', live]);
  const spots = { atmValues: {}, indexMetrics: {}, instrumentQuotes: { NIFTY: { quote: 24510 } } };
  await send(mainPage, 'spot-window-data', spots);
  await isHeard(spot, ['receive-in-spot-window', spots]);
  await send(mainPage, 'position-window-data', { userSettings: { hide_pnl: 1 } });
  await isHeard(positions, ['receive-in-position-window', { userSettings: { hide_pnl: 1 } }]);
  await send(mainPage, 'mtmhistory-window-data', { theme, data: [] });
  await isHeard(mtm, ['receive-in-mtmhistory-window', { theme, data: [] }]);

  await send(positions, 'auto-reconcile-clicked');
  await isHeard(mainPage, ['auto-reconcile']);
  await send(mtm, 'mtmhistory-window-selectedBroker', 7);
  await isHeard(mainPage, ['mtmhistory-selected-broker', 7]);
  await send(positions, 'enqueue-snackbar', 'from positions');
  await isHeard(mainPage, ['enqueue-snackbar', 'from positions']);
  await send(mainPage, 'enqueue-snackbar', 'from main');
  await isHeard(positions, ['enqueue-snackbar', 'from main']);

  expect(await invoke(mainPage, 'is-position-window-open')).toBe(true);
  for (const [page] of windows) await page.close();
  await until(async () => (await invoke(mainPage, 'is-position-window-open')) === false);
  expect(await invoke(mainPage, 'get-position-window-data')).toBeNull();
});

it('leaves the accounts of the positions window where they are, whatever the figures above them', async () => {
  const accounts = (size: number) => {
    const option = { instrument: 'NIFTY', derivativeType: 'CE', tradingSymbol: 'NIFTY 11AUG2026 CE 24500' };
    const traded = { netQuantity: -size, closedSellQuantity: size, avgSellPrice: 100, ltp: 100 };
    const brokerDetails = { id: 1, role: 'primary', tag: 'Primary' };
    const positions = [{ ...option, ...traded }];
    return [{ brokerId: 1, brokerDetails, multiplier: 1, mtm: { data: -size }, positions }] as never;
  };
  await send(desktop.mainPage, 'open-position-window', { theme: 'dark', brokerData: accounts(1) });
  const window = await desktop.window('brokerPositions');
  const placeWith = async (size: number) => {
    await send(desktop.mainPage, 'position-window-data', { brokerData: accounts(size) });
    await window.waitForFunction((text) => document.body.textContent.includes(text), {}, `NetQty: ${-size}S`);
    return window.$eval('.account', (row) => row.getBoundingClientRect().top);
  };
  for (const width of [1920, 1536, 1366, 1280, 1100, 960, 683]) {
    await window.setViewport({ width, height: 700 });
    expect(await placeWith(999_999), `at ${width}`).toBe(await placeWith(1));
  }
  await window.close();
});

it('shows the whole name of each account, whose room stays empty when it goes under the pointer', async () => {
  const tags = ['Primary', 'Mother-in-law, Kotak account', 'Sharma & Sons Private Ltd', 'NBLCL00123', 'Papa'];
  const accounts = tags.map((tag, place) => ({
    brokerId: place + 1,
    brokerDetails: { id: place + 1, role: place ? 'secondary' : 'primary', tag },
    multiplier: 1,
    positions: [],
  }));
  await send(desktop.mainPage, 'open-position-window', { theme: 'dark', brokerData: accounts as never });
  const window = await desktop.window('brokerPositions');
  const show = async (brokerData: typeof accounts) => {
    await send(desktop.mainPage, 'position-window-data', { brokerData: brokerData as never });
    const isShown = (count: number) => document.querySelectorAll('[aria-expanded]').length === count;
    await window.waitForFunction(isShown, {}, brokerData.length);
  };
  const placeOfLast = () => window.$$eval('.account', (rows) => rows.at(-1)!.getBoundingClientRect().top);
  for (const width of [1920, 1366]) {
    await window.setViewport({ width, height: 700 });
    await show(accounts);
    expect(await window.evaluate(findClipped, '.account td:nth-child(2)'), `at ${width}`).toEqual([]);
    const place = await placeOfLast();
    await window.hover('.account:last-child');
    // The window knows of the pointer from its next frame on.
    await isRedrawn(window);
    await show(accounts.toSpliced(1, 2));
    expect(await placeOfLast(), `at ${width}`).toBe(place);
  }
  await window.close();
});

it('logs in at a broker’s own page and catches the way back', async () => {
  const { credentials } = desktop.sandbox.exchange.open('Zerodha');
  const url = new URL(desktop.sandbox.settings.app.brokerLoginPages.zerodha);
  url.searchParams.set('v', '3');
  url.searchParams.set('api_key', String(credentials.InteractiveApiKey));
  url.searchParams.set('redirect_params', 'back=https://app.test/zerodha-redirect');
  const answer = await invoke(desktop.mainPage, 'redirectToTsBrowser', {
    url: url.href,
    userId: credentials.interactiveUserId,
    password: credentials.password,
    otp: credentials.totp_secret,
  });
  expect(answer).toMatchObject({ request_token: expect.stringContaining('code') });
});
