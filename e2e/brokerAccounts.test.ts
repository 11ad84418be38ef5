import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { expect, it, onTestFinished } from 'vitest';
import { demoUsers, oneTimeCode, startSandbox, type TradingAccount } from '../sandbox';
import type { User } from '../sandbox/services/userStore';
import type { BrokersAlias } from '../src/model';
import { handsOn, NEWCOMER } from './accountHands';
import { isLoginPage, loadsAfter, loginWindow, watchNotices } from './eyes';
import { type Desktop, openDesktop, openPlainBrowser, until } from './harness';
import { click, typeOver } from './mouse';
import { signIn } from './signIn';

/** Without a graphics card a frame costs by its size. */
const SMALL_WINDOW = { width: 1280, height: 720 };

const servers: [server: string, kind: BrokersAlias][] = [
  ['XTS - NirmalBang', 'xts'],
  ['XTS - OtherTOTP', 'xts'],
  ['Multitrade - Jainam C', 'multitrade'],
  ['Morvel - Greek', 'Greek'],
  ['Kotak', 'Kotak'],
  ['AngleOne', 'AngleOne'],
  ['Upstox', 'Upstox'],
  ['Zerodha', 'Zerodha'],
  ['Kambala', 'Kambala'],
];

const secretsOf = (user: User, clients: TradingAccount[]): string[] => {
  const own = clients.flatMap(
    ({ credentials: { password, totp_secret, InteractiveSecretKey, MarketSecretKey } }) => [
      password,
      totp_secret,
      InteractiveSecretKey,
      MarketSecretKey,
    ],
  );
  return [...own, ...user.tokens, ...user.accounts.flatMap(({ token }) => token?.interactive_token ?? [])];
};

const plainStorage = (page: Page) =>
  page.evaluate(() => JSON.stringify({ ...localStorage, ...sessionStorage }));

const logFiles = ({ userData }: Desktop): string[] => {
  const folder = join(userData, '..', 'AppLogs');
  return readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8'));
};

/** The brokers' pages ask for what the form does not hold. */
const logInAtBroker = async (page: Page, client: TradingAccount) => {
  await page.waitForSelector('input[name="otp"]');
  const typed = {
    user_id: client.clientCode,
    password: client.credentials.password,
    otp: oneTimeCode(client),
  };
  await page.$eval(
    'form',
    (form, values) =>
      void setTimeout(() => {
        for (const [name, value] of Object.entries(values)) form[name].value = value;
        form.submit();
      }),
    typed,
  );
};

const sellCall = async (page: Page) => {
  const price = '[data-cell="24500CE"] .price';
  await until(() => page.$eval(price, ({ textContent }) => Number(textContent)));
  await click(page, price);
  await page.keyboard.press('F2');
  await page.waitForFunction(() => document.activeElement?.matches('.MuiPopover-paper input'));
  await page.keyboard.press('Enter');
};

it('lets a newcomer connect an account at every broker, trade on all, and part with the first', async () => {
  const desktop = await openDesktop();
  onTestFinished(desktop.stop);
  const { mainPage: page, sandbox, browser } = desktop;
  await page.setViewport(SMALL_WINDOW);
  const user = handsOn(page, sandbox);
  const notice = await watchNotices(page);
  const saved = () => sandbox.accountService.store.byEmail(NEWCOMER.email)!;
  const addresses: string[] = [];

  const first = sandbox.exchange.open('xts');
  await user.signUp();
  await user.fillCredentials('XTS - Morvel', first);
  await click(page, '::-p-aria(Save)', { count: 2 });
  await user.isOn('/dashboard');
  await user.openList();

  const clients = [first];
  for (const [server, kind] of servers) {
    const client = sandbox.exchange.open(kind);
    await user.click('Create Broker');
    await user.fillCredentials(server, client);
    if (server === 'XTS - OtherTOTP') {
      const { marketUrl, interactiveUrl } = sandbox.settings.gateway.servers!['XTS-NirmalBang']!;
      await user.fillFields({ MarketUrl: marketUrl!, InteractiveUrl: `${interactiveUrl}/` });
    }
    await user.confirm('Save');
    if (kind === 'AngleOne' || server === 'XTS - NirmalBang') await user.giveCode(client);
    if (kind === 'Upstox' || kind === 'Zerodha') {
      const window = await loginWindow(browser, addresses);
      addresses.push(window.url());
      await logInAtBroker(window, client);
    }
    await user.dialogsGone();
    clients.push(client);
  }
  expect(saved().accounts.map(({ interactiveUserId }) => interactiveUserId)).toEqual(
    clients.map(({ clientCode }) => clientCode),
  );

  // In paper mode the primary account stands in the page under another id.
  await user.pressIn(1, 'Generate');
  const { token } = saved().accounts[0]!;
  await user.confirm('Generate');
  await until(() => saved().accounts[0]!.token?.interactive_token !== token?.interactive_token);
  expect(saved().accounts).toHaveLength(clients.length);
  expect(JSON.stringify(saved().accounts[0])).not.toMatch(/masterId|isPaperTrade|tempName|access_token/);

  sandbox.accountService.store.save({ id: saved().id, settings: { ...saved().settings, isPaperMode: 0 } });
  await page.reload();
  await until(() => clients.every((client) => sandbox.orderStreams.isHeard(client)));
  await sellCall(page);
  await until(() => clients.every((client) => client.orders.length > 0));

  await user.openList();
  await user.pressIn(3, 'Actions');
  await user.click('Make Primary');
  await loadsAfter(page, () => user.confirm('Set Primary'));
  await user.openList();
  await user.pressIn(1, 'Enabled');
  await user.confirm('Disabled');
  await until(() => !sandbox.orderStreams.isHeard(first));
  await user.pressIn(1, 'Actions');
  await user.click('Delete');
  await user.confirm('Delete');
  await notice('Operation Executed Successfully.');
  await user.pressIn(2, 'Actions');
  await user.click('Set Multiplier');
  await typeOver(page, 'input[aria-label="Multiplier"]', '2');
  await user.confirm('Save');
  await user.dialogsGone();
  await user.click('Settings', 'header');
  await page.waitForSelector('.MuiDrawer-root', { hidden: true });

  await sellCall(page);
  const held = () => clients.map((client) => Object.values(client.holdings()));
  await expect.poll(held).toEqual(clients.map((_, place) => [[-65, -195][place] ?? -130]));

  const seen = [
    ...addresses,
    ...logFiles(desktop),
    JSON.stringify(sandbox.logs),
    await plainStorage(page),
  ].join();
  expect(seen).toContain('User Action Broker Form Submit');
  expect(secretsOf(saved(), clients).filter((secret) => seen.includes(secret))).toEqual([]);
});

it('keeps form, rules and order when a request fails, and a second try works', async () => {
  const desktop = await openDesktop();
  onTestFinished(desktop.stop);
  const { mainPage: page, sandbox, browser } = desktop;
  await page.setViewport(SMALL_WINDOW);
  const user = handsOn(page, sandbox);
  const notice = await watchNotices(page);
  const saved = () => sandbox.accountService.store.byEmail(demoUsers[1]!.email)!;
  const once = (kind: 'refuse' | 'garbage' | 'dropReply', on: string) =>
    sandbox.faults.set('pavona', { kind, on, times: 1, message: 'The service is busy' });
  const closeHelp = async () => {
    await user.click('Close', '::-p-xpath(//h2[.="Need Help?"])');
    await page.waitForFunction(() => !document.body.textContent.includes('Need Help?'));
  };
  await signIn(desktop, 1);
  await page.evaluate(() => localStorage.setItem('pairRules', '{"data":[]}'));
  const hasRules = () => page.evaluate(() => localStorage.getItem('pairRules') !== null);
  await user.openList();
  const count = saved().accounts.length;

  await user.click('Create Broker');
  await user.fillCredentials('Zerodha', sandbox.exchange.open('Zerodha'));
  await user.confirm('Save');
  const window = await loginWindow(browser);
  expect(await page.$('.MuiDialog-paper button[type="submit"]:disabled')).not.toBeNull();
  await window.close();

  const client = sandbox.exchange.open('xts');
  await user.fillCredentials('XTS - Morvel', client);
  await user.fillFields({ InteractiveSecretKey: 'wrong' });
  await user.confirm('Save');
  await notice('Invalid');
  await user.fillFields({ InteractiveSecretKey: client.credentials.InteractiveSecretKey });
  once('refuse', 'brokercredentials/create');
  await user.confirm('Save');
  await notice('The service is busy');
  await closeHelp();
  expect(saved().accounts).toHaveLength(count);
  await user.confirm('Save');
  await user.dialogsGone();
  expect(saved().accounts).toHaveLength(count + 1);

  const shownIds = () =>
    page.$$eval('tr[data-rfd-draggable-id]', (rows) =>
      rows
        .slice(0, 3)
        .map((row) => row.dataset.rfdDraggableId)
        .join(),
    );
  const moveDown = async (id: number) => {
    await page.focus(user.row(id));
    await page.keyboard.press('Space');
    await user.sees('You have lifted');
    await page.keyboard.press('ArrowDown');
    await user.sees('You have moved');
    await page.keyboard.press('Space');
    await user.sees('You have dropped');
  };
  await moveDown(1);
  await expect.poll(() => saved().settings.broker_sorting).toMatch(/^\[2,1,3,/);
  once('refuse', 'settings/upsert');
  await moveDown(1);
  await notice('Operation Failed');
  await expect.poll(shownIds).toBe('2,1,3');

  const makePrimary = async () => {
    await user.pressIn(2, 'Actions');
    await user.click('Make Primary');
    await user.confirm('Set Primary');
  };
  once('dropReply', 'DELETE');
  await user.pressIn(3, 'Actions');
  await user.click('Delete');
  await user.confirm('Delete');
  await page.waitForSelector(user.row(3), { hidden: true });
  await user.dialogsGone();

  once('refuse', 'makePrimary');
  await makePrimary();
  await closeHelp();
  await user.dialogsGone();
  expect(await hasRules()).toBe(true);
  once('garbage', 'makePrimary');
  await loadsAfter(page, makePrimary);
  await page.waitForSelector('tr[aria-current]');
  expect(await hasRules()).toBe(false);
});

it('connects Upstox, Zerodha and Kambala through their return pages in a plain browser', async () => {
  const sandbox = await startSandbox();
  const { page, stop } = await openPlainBrowser(sandbox);
  onTestFinished(() => stop().then(sandbox.stop));
  const user = handsOn(page, sandbox);
  const saved = () => sandbox.accountService.store.byEmail(demoUsers[0]!.email)!;
  const home = new URL(page.url()).origin;
  const addresses: string[] = [];
  await page.setViewport(SMALL_WINDOW);
  await signIn({ mainPage: page }, 0);

  const clients = (['Upstox', 'Zerodha', 'Kambala'] as const).map((kind) => sandbox.exchange.open(kind));
  for (const [place, client] of clients.entries()) {
    await user.openList();
    await user.click('Create Broker');
    await user.fillCredentials(client.broker, client);
    await user.click('Static IP');
    const proxy = { host: '127.0.0.1', port: '9', username: 'proxy-user', ippassword: 'proxy-password' };
    await user.fillFields({ tag: `Alias ${place}`, ...proxy });
    await loadsAfter(page, () => user.confirm('Save'));
    addresses.push(page.url());

    if (client.broker === 'Upstox') {
      const brokerPage = page.url();
      await page.goBack();
      // Some browsers keep the page that was left, which loads itself anew then; others load it themselves.
      await page.waitForFunction(() => {
        const [load] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
        return load?.type === 'reload' || load?.type === 'back_forward';
      });
      await page.goto(brokerPage);
    }
    if (client.broker === 'Zerodha') {
      const brokerPage = page.url();
      const state = JSON.stringify({ interactiveUserId: 'STRANGER', access_token: 'of a stranger' });
      const notice = await watchNotices(page);
      await page.goto(`${home}/zerodha-redirect?request_token=made-up&user_params=${state}`);
      await notice('Something went wrong');
      await page.goto(brokerPage);
    }
    await logInAtBroker(page, client);
    await user.isOn('/dashboard');
    expect(saved().accounts[place]).toMatchObject({
      interactiveUserId: client.clientCode,
      tag: `Alias ${place}`,
      multiplier: 1,
      proxyConfig: { username: 'proxy-user', password: 'proxy-password' },
      token: { interactive_token: expect.any(String) },
    });
  }
  const { marketUserId, password, totp_secret } = clients[2]!.credentials;
  expect(saved().accounts[2]).toMatchObject({ marketUserId, password, totp_secret });
  await user.openList();
  await user.sees('(Active Broker: 3)');

  const seen = [...addresses, JSON.stringify(sandbox.logs), await plainStorage(page)].join();
  const secrets = [...secretsOf(saved(), clients), 'proxy-password'];
  expect(addresses.filter((address) => isLoginPage(address) && !address.includes('proxy-user'))).toHaveLength(
    3,
  );
  expect(secrets.filter((secret) => seen.includes(secret))).toEqual([]);

  await page.evaluate(() => localStorage.clear());
  await page.goto(home);
  const isTrading = signIn({ mainPage: page }, 0);
  await logInAtBroker(page, clients[0]!);
  await isTrading;
});
