import { once } from 'node:events';
import { existsSync, mkdtempSync, readdirSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { startSandbox } from '../sandbox';
import type { SpotWindowData } from '../src/shell';
import { deliverLink } from '../src/shell/platform/main';
import { isUncovered, loginWindow } from './eyes';
import { type Desktop, openDesktop, openPlainBrowser, removeFolder, until } from './harness';
import { click } from './mouse';

/** Gives the interactive port to a worker, as the main page does. The worker passes every event on. */
const openOrderWorker = async (address: string) => {
  const program = `onmessage = ({ ports: [port] }) => {
    port.onmessage = ({ data }) => fetch('${address}', { method: 'POST', body: JSON.stringify(data) });
  };`;
  const worker = new Worker(URL.createObjectURL(new Blob([program])));
  const transferred = new Promise<MessagePort>((settle) =>
    addEventListener('message', ({ data, ports }) => {
      if (data === 'interactive-port-ready') settle(ports[0]!);
    }),
  );
  ipcBridge!.requestPort();
  const port = await transferred;
  worker.postMessage('port', [port]);
};

/** What the next message box says. */
const boxOf = async (page: Page) =>
  (await page.waitForSelector('dialog'))!.evaluate((box) => box.textContent);

const spotData: SpotWindowData = { theme: 'dark', instrumentQuotes: {}, atmValues: {}, initialTab: 1 };

describe('the running program', () => {
  let desktop: Desktop;
  let page: Page;
  beforeAll(async () => {
    vi.stubEnv('TZ', 'America/New_York');
    desktop = await openDesktop();
    vi.unstubAllEnvs();
    page = desktop.mainPage;
    await page.waitForSelector('form');
    await isUncovered(page);
  });
  afterAll(() => desktop.stop());

  it('answers a page, and tells it why when it cannot', async () => {
    const answer = await page.evaluate(() => ipcBridge!.invoke('get-system-privileges'));
    expect(answer).toEqual({ isWindows: false, isAdmin: false });
    const ask = (channel: string) =>
      page.evaluate(
        (name) => ipcBridge!.invoke(name as 'fetchJson', '').catch((error: Error) => error.message),
        channel,
      );
    expect(await ask('fetchJson')).toMatch(/^Error invoking remote method 'fetchJson': TypeError: /);
    expect(await ask('unheard-of')).toBe(
      "Error invoking remote method 'unheard-of': Error: No handler registered for 'unheard-of'",
    );
  });

  it('follows the clock of the market, as its pages do', async () => {
    desktop.sandbox.clock.stand();
    // After a long jump the program would read the reference clock again, perhaps across a later jump.
    const time = new Date((Math.floor(desktop.sandbox.clock.now() / 60_000) + 3) * 60_000).toISOString();
    desktop.sandbox.clock.jump(time);
    const times = () =>
      page.evaluate(async () => [
        await ipcBridge!.invoke('getServerTime'),
        new Date((globalThis as unknown as { pavonaClock: { time: number } }).pavonaClock.time).toISOString(),
      ]);
    await expect.poll(times).toEqual([time, time]);
    desktop.sandbox.clock.run();
  });

  it("goes by India's time wherever the computer stands", async () => {
    const zones = await page.evaluate(async () => {
      const program = 'postMessage(new Date().getTimezoneOffset())';
      const worker = new Worker(URL.createObjectURL(new Blob([program])));
      const inWorker = await new Promise((settle) =>
        worker.addEventListener('message', settle, { once: true }),
      );
      return [new Date().getTimezoneOffset(), (inWorker as MessageEvent).data];
    });
    expect(zones).toEqual([-330, -330]);
  });

  it('takes the loading overlay off a window that has its data', async () => {
    await page.evaluate((data) => ipcBridge!.send('open-spot-window', data), spotData);
    const window = await desktop.window('spotWindow');
    await isUncovered(window);
    await window.close();
  });

  it('keeps its pages at home and gives web pages to the system', async () => {
    const home = await page.evaluate(() => location.origin);
    await page.evaluate(() => {
      window.open('https://one.test/a');
      window.open('http://two.test/');
      location.href = 'https://three.test/';
      const link = document.createElement('a');
      link.href = 'https://four.test/';
      link.id = 'four';
      link.style.cssText = 'position: fixed; inset: 0; z-index: 9999';
      document.body.append(link);
    });
    await page.keyboard.down('Control');
    await click(page, '#four');
    await page.keyboard.up('Control');
    await page.$eval('#four', (link) => link.remove());
    // Each link has an opener of its own, and they run side by side.
    await expect
      .poll(() => desktop.openedAddresses().sort())
      .toEqual(['https://four.test/', 'https://one.test/a']);
    expect(await page.evaluate(() => location.origin)).toBe(home);
  });

  it("brings orders to the page's worker while the page itself is busy", async () => {
    const { exchange, market, brokerAccount } = desktop.sandbox;
    const client = exchange.open('xts');
    const { interactive_url, interactive_token } = brokerAccount(client).token!;
    const { origin, pathname } = new URL(interactive_url!);
    const contract = market.contracts[0]!;
    const quantity = contract.underlying.lotSize;
    const place = () =>
      client.place({ contract, side: 'BUY', quantity, limitPrice: 0, triggerPrice: 0, tag: '' });
    // What the worker hears. The page does nothing while it waits for an answer, which comes with its order.
    const heard: { type: string; brokerId: number; payload: string }[] = [];
    const server = createServer(async (request, response) => {
      response.setHeader('access-control-allow-origin', '*');
      if (request.method === 'POST') {
        heard.push((await json(request)) as (typeof heard)[0]);
        response.end();
        return;
      }
      const { id } = place();
      const isHeard = () =>
        heard.some(({ type, payload }) => type === 'ORDER' && payload.includes(String(id)));
      await until(isHeard).catch(() => {});
      response.end(String(isHeard()));
    }).listen(0, '127.0.0.1');
    await once(server, 'listening');
    const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    await page.evaluate(openOrderWorker, address);
    await page.evaluate(
      (request) =>
        new Promise<void>((settle) => {
          ipcBridge!.on('interactive-joined-77', () => settle());
          ipcBridge!.invoke('wsXtsInteractive', request);
        }),
      JSON.stringify({
        interactiveUrl: origin,
        socketPath: `${pathname}/socket.io`,
        data: {
          token: interactive_token,
          userID: client.clientCode,
          publishFormat: 'JSON',
          broadcastMode: 'Full',
          apiType: 'INTERACTIVE',
        },
        brokerId: 77,
      }),
    );

    place();
    await expect.poll(() => heard.length).toBeGreaterThan(0);
    const answer = await page.evaluate((url) => {
      const request = new XMLHttpRequest();
      request.open('GET', url, false);
      request.send();
      return request.responseText;
    }, address);
    expect(answer).toBe('true');
    expect(heard.every(({ brokerId }) => brokerId === 77)).toBe(true);
    server.close();
  });

  it('tells the page when a broker login came to nothing', async () => {
    const login = (url: string) =>
      page.evaluate(
        (address) => ipcBridge!.invoke('redirectToTsBrowser', address).catch((error: Error) => error.message),
        url,
      );
    const client = desktop.sandbox.exchange.open('Zerodha');
    const { zerodha } = desktop.sandbox.settings.app.brokerLoginPages;
    const url = `${zerodha}?v=3&api_key=${client.credentials.InteractiveApiKey}`;
    const givenUp = login(url);
    await (await loginWindow(desktop.browser)).close();
    expect(await givenUp).toContain('User closed login window');
    expect(await login('http://127.0.0.1:1/')).toContain('ERR_');
  });

  it('takes a link of its scheme while it runs', async () => {
    await page.evaluate(() => {
      ipcBridge!.on('deeplink-url', (_, link) => {
        document.title = link;
      });
    });
    vi.stubEnv('PAVONA_USER_DATA', desktop.userData);
    expect(await deliverLink('pavona://open?access_token=word')).toBe(true);
    vi.unstubAllEnvs();
    await expect.poll(() => page.title()).toBe('pavona://open?access_token=word');
  });

  it('covers what the page has open while the network is away, and then goes on with the same page', async () => {
    await page.evaluate(() => {
      const menu = document.createElement('button');
      menu.id = 'menu';
      menu.style.cssText = 'position: fixed; inset: 0; z-index: 9999';
      document.body.append(menu);
      menu.focus();
      addEventListener('keydown', ({ key }) => menu.append(key));
    });
    await page.setOfflineMode(true);
    await page.waitForSelector('dialog[open]');
    for (const key of ['b', 'Enter', 'Escape'] as const) await page.keyboard.press(key);
    const beneath = () =>
      page.evaluate(() => {
        const menu = document.querySelector('#menu')!;
        return [document.elementFromPoint(9, 9) === menu, document.activeElement === menu, menu.textContent];
      });
    expect(await beneath()).toEqual([false, false, '']);

    await page.setOfflineMode(false);
    await expect.poll(beneath).toEqual([true, true, '']);
    await page.keyboard.press('b');
    expect(await beneath()).toEqual([true, true, 'b']);
    await page.$eval('#menu', (menu) => menu.remove());
  });

  it('starts a page again that has crashed, and says so', async () => {
    const hasCrashed = new Promise((settle) => page.once('error', settle));
    const session = await page.createCDPSession();
    session.send('Page.crash').catch(() => {});
    await hasCrashed;
    expect(await until(() => boxOf(page))).toContain('has crashed and started again');
    await click(page, 'dialog button');
    await page.waitForSelector('form');
  });

  it('shows a message box until it is closed', async () => {
    await page.evaluate(() => {
      ipcBridge!.on('refresh-app', () => sessionStorage.setItem('refreshed', 'yes'));
    });
    // The box comes only within the first seconds of that hour.
    desktop.sandbox.clock.stand();
    desktop.sandbox.clock.jump('2026-08-12T03:00:02Z');
    await page.waitForSelector('dialog button');
    expect(await page.$eval('dialog', (box) => box.textContent)).toContain('Your session has expired.');
    await click(page, 'dialog button');
    await expect.poll(() => page.evaluate(() => sessionStorage.getItem('refreshed'))).toBe('yes');
  });
});

/** As a page does whose positions have stop losses. */
const watchPositions = async ({ mainPage, sandbox }: Desktop) => {
  // Until the page knows that nobody is signed in, it may still say that no positions are watched.
  await mainPage.waitForSelector('form');
  await mainPage.evaluate((until) => {
    ipcBridge!.send('watched-until', until);
    // The answer comes after the message before it has arrived.
    return ipcBridge!.invoke('get-system-privileges');
  }, sandbox.clock.now() + 3_600_000);
};

it('starts with empty page storage and clears away what ended runs have left', async () => {
  const home = mkdtempSync(join(tmpdir(), 'pavona-home-'));
  const first = await openDesktop({ home });
  const firstFolder = `instance-${first.program.process.pid}`;
  await first.mainPage.evaluate(() => localStorage.setItem('rule', 'armed'));

  const second = await openDesktop({ home });
  expect(await second.mainPage.evaluate(() => localStorage.getItem('rule'))).toBeNull();
  expect(await boxOf(second.mainPage)).toContain('Pavona is already running');
  expect(readdirSync(second.userData)).toContain(firstFolder);
  await first.stop();
  expect(readdirSync(join(second.userData, firstFolder))).toEqual([]);
  await watchPositions(second);
  const ended = once(second.program.process, 'exit');
  second.program.process.kill('SIGKILL');
  await ended;
  await second.stop();

  const third = await openDesktop({ home });
  expect(await boxOf(third.mainPage)).toContain('Please check your positions');
  await expect.poll(() => existsSync(join(third.userData, firstFolder))).toBe(false);
  await watchPositions(third);
  await third.stop();
  // A program that has ended in order also has the next start ask.
  expect(readdirSync(join(third.userData, `instance-${third.program.process.pid}`))).toEqual([
    'watched-until',
  ]);
  await removeFolder(home);
});

it('ends when the user closes the main window, and takes the others with it', async () => {
  const desktop = await openDesktop({ link: 'pavona://open?access_token=early' });
  const { mainPage, program } = desktop;
  await mainPage.evaluate((data) => ipcBridge!.send('open-spot-window', data), spotData);
  await desktop.window('spotWindow');
  const ended = once(program.process, 'exit');
  mainPage.close().catch(() => {});
  expect(await ended).toEqual([0, null]);
  await desktop.stop();
});

it('serves the same page to a plain browser that was given the address', async () => {
  const sandbox = await startSandbox();
  const plain = await openPlainBrowser(sandbox);
  expect(await plain.page.title()).toBe('Pavona');
  expect(await plain.page.evaluate(() => typeof IN_DESKTOP_ENV)).toBe('undefined');
  const { status } = await fetch(new URL('/handover.js', plain.page.url()));
  expect(status).toBe(403);

  // A page of another port gets the same cookies, and must not lay ours beneath its own buttons.
  const stranger = createServer((_, response) =>
    response.setHeader('content-type', 'text/html').end(`<iframe src="${plain.page.url()}"></iframe>`),
  ).listen(0);
  await once(stranger, 'listening');
  const trap = await plain.page.browser().newPage();
  await trap.goto(`http://localhost:${(stranger.address() as AddressInfo).port}`);
  expect(trap.frames().map((frame) => frame.url())).toEqual([trap.url(), 'chrome-error://chromewebdata/']);
  // A page that has opened ours must not put another in its place either.
  const opening = new Promise<Page | null>((settle) => trap.once('popup', settle));
  const hold = await trap.evaluateHandle((address) => open(address)!, plain.page.url());
  const opened = (await opening)!;
  await until(() => opened.evaluate(() => document.title === 'Pavona'));
  expect(await hold.evaluate((tab) => tab.closed)).toBe(true);
  await opened.close();
  await trap.close();
  stranger.close();

  const second = await plain.page.browser().newPage();
  await second.goto(plain.page.url());
  const isWaiting = () => second.evaluate(() => document.body.textContent.includes('open in another tab'));
  await until(isWaiting);
  await plain.page.close();
  await second.waitForSelector('form');
  expect(await isWaiting()).toBe(false);
  await plain.stop();
  await sandbox.stop();
});
