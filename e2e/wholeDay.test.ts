import type { Page } from 'puppeteer-core';
import { expect, it, onTestFinished } from 'vitest';
import { demoUsers, type TradingAccount } from '../sandbox';
import { seededRandom } from '../sandbox/random';
import { accountLabel } from '../src/model';
import {
  enter,
  noticesOf,
  openSideWindow,
  positionsAfter,
  press,
  type SideWindow,
  shownPositions,
} from './dayHands';
import { entryRuleHands } from './entryRuleHands';
import { type Desktop, openDesktop, until } from './harness';
import { signIn } from './signIn';

/** Another SEED gives other prices, and other accounts in trouble. */
const seed = Number(process.env.SEED) || 1;
const random = seededRandom(seed);

const settings = {
  lot_multiplier: 2,
  is_hedge: 1,
  hedge_interval: 6,
  retryOrder: 0,
  autoReconcile: 1,
  reconcileAfter: 5,
} as const;

/** All copying accounts of the demo family, the primary first, and the orders that each of them should have. */
const familyOf = ({ sandbox, mainPage }: Desktop) => {
  const { store } = sandbox.accountService;
  const user = store.byEmail(demoUsers[1]!.email)!;
  store.save({ id: user.id, settings: { ...user.settings, ...settings } });
  const accounts = user.accounts.filter(({ copyTradeStatus }) => copyTradeStatus);
  const clients = accounts.map(({ client_code }) => sandbox.exchange.account(client_code!));

  const ordersOf = ({ orders, clientCode }: TradingAccount, place: number) =>
    orders
      .filter(({ status }) => status !== 'rejected')
      .map(({ side, filledQuantity, contract: { type, strike } }) => {
        return `${clientCode} ${side} ${filledQuantity / accounts[place]!.multiplier!} ${type} ${strike}`;
      });
  const sent: string[] = [];
  /** Expects these and all earlier orders once, in each account's size, and the primary's positions on the screen. */
  const expectOrders = async (...orders: string[]) => {
    sent.push(...orders);
    const expected = clients.flatMap(({ clientCode }) => sent.map((order) => `${clientCode} ${order}`));
    await expect.poll(() => clients.flatMap(ordersOf).toSorted()).toEqual(expected.toSorted());
    await expect.poll(() => shownPositions(mainPage)).toEqual(positionsAfter(sent));
  };
  /** What notices call the account. */
  const labelOf = (client: TradingAccount) => accountLabel(accounts[clients.indexOf(client)]!);
  return { clients, labelOf, expectOrders };
};

/** The indices tremble all day, NIFTY around the level that was last given. */
const trembleMarket = ({ sandbox: { market } }: Desktop) => {
  let level = 24_500;
  const around = (value: number) => value + random() - 0.5;
  const step = () => market.step({ NIFTY: around(level), BANKNIFTY: around(55_000), SENSEX: around(80_000) });
  const beat = setInterval(step, 400);
  onTestFinished(() => clearInterval(beat));
  return (nifty: number) => {
    level = nifty;
    step();
  };
};

/** A new session is also told of what has happened before it. What the program's guards catch, they only log. */
const watchErrors = async (window: Page, errors: string[]): Promise<Page> => {
  const session = await window.createCDPSession();
  const note = (text?: string) => errors.push(`${new URL(window.url()).pathname} ${text}`);
  session.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception, text } }) =>
    note(exception?.description ?? text),
  );
  session.on('Runtime.consoleAPICalled', ({ type, args }) => {
    const text = args.map(({ value, description }) => description ?? value).join(' ');
    if (type === 'error' && /^(Unhandled promise rejection|\w*Error\b:)|ErrorBoundary/.test(text)) note(text);
  });
  await session.send('Runtime.enable');
  return window;
};

const mtmOf = ({ positions, market }: TradingAccount): number =>
  [...positions.values()].reduce(
    (sum, { sellValue, buyValue, netQuantity, contract }) =>
      sum + sellValue - buyValue + netQuantity * market.price(contract),
    0,
  );

const textsOf = (window: Page, selector: string) =>
  window.$$eval(selector, (all) => all.map(({ textContent }) => textContent));

const rupeesIn = async (window: Page, xpath: string) =>
  (await textsOf(window, `::-p-xpath(${xpath})`)).map((text) => Number.parseFloat(text.replace(/[₹,]/g, '')));

it(`a family trades from 09:14 to 15:42 and ends flat (SEED=${seed})`, async () => {
  const desktop = await openDesktop({ sandbox: { seed, time: '2026-08-10T09:14:00' } });
  onTestFinished(() => desktop.stop());
  const { mainPage: page, sandbox } = desktop;
  const { clock, market, orderStreams } = sandbox;
  const at = (time: string) => clock.jump(`2026-08-10T${time}:00`);
  const { clients, labelOf, expectOrders } = familyOf(desktop);
  const [primary, ...family] = clients as [TradingAccount, ...TradingAccount[]];
  const anyOfFamily = () => family[Math.floor(random() * family.length)]!;
  const [refusing, cutOff] = [anyOfFamily(), anyOfFamily()];
  const allAreHeard = () => until(() => clients.every(orderStreams.isHeard));
  const moveTo = trembleMarket(desktop);
  const { section, openTab } = entryRuleHands(page);
  const activeRules = async () => String(await textsOf(page, '[aria-label="Active Rules"]'));
  const expectRule = (text: string) => expect.poll(activeRules).toContain(text);
  const errors: string[] = [];
  const open = async (name: SideWindow) => watchErrors(await openSideWindow(desktop, name), errors);

  // Before the bell: the windows, and a hedged straddle for 09:30.
  await watchErrors(page, errors);
  await page.setViewport({ width: 1920, height: 1080 });
  await signIn(desktop, 1);
  at('09:14');
  await openTab('Auto-Entry');
  const timed = section('Time based entries');
  await timed.choose('Strike type', '1');
  await timed.fill({ Qty: '130' });
  await page.keyboard.press('Tab');
  await page.keyboard.type('093000');
  await timed.press('Add Rule');
  await expectRule('At 09:30:00 AM SELL');
  const accountsWindow = await open('brokerPositions');
  const mtmWindow = await open('mtmChartWindow');
  const spotWindow = await open('spotWindow');
  await allAreHeard();
  await expectOrders();

  at('09:30');
  await expectOrders('BUY 130 CE 24800', 'BUY 130 PE 24200', 'SELL 130 CE 24500', 'SELL 130 PE 24500');
  const payoffWindow = await open('secondWindow');
  await payoffWindow.waitForSelector('.recharts-area-curve');

  // One broker refuses the sold leg of a butterfly, until its account is seen to be out of line.
  at('10:15');
  await page.bringToFront();
  await openTab('Prebuilt');
  await press(page, '::-p-xpath(//button[.="Bull Butterfly"])');
  const legPrices = async () => (await textsOf(page, '[aria-label^="Leg "] .price')).map(Number);
  await expect.poll(async () => (await legPrices()).filter((price) => price > 0)).toHaveLength(3);
  refusing.rejects = ({ side }) => (side === 'SELL' ? 'Margin exceeds the available funds' : undefined);
  await press(page, '::-p-xpath(//button[.="Place Order"])');
  await until(() => refusing.orders.some(({ status }) => status === 'rejected'));
  const outOfLine = () => textsOf(accountsWindow, '.account.outOfLine');
  await expect.poll(outOfLine).toHaveLength(1);
  refusing.rejects = undefined;
  await expectOrders('BUY 130 CE 24750', 'SELL 260 CE 25000', 'BUY 130 CE 25250');
  await expect.poll(outOfLine).toEqual([]);
  await expect
    .poll(() => noticesOf(page))
    .toContain(`Placed 1 reconciliation orders for ${labelOf(refusing)}.`);

  // The straddle rolls while two lines are down. Back again, they tell of the whole day once more.
  at('11:00');
  await openTab('Straddle');
  const rolling = section('Rolling rule 1');
  await rolling.choose('Strike', '24500');
  await rolling.fill({ 'Upper bound': '24550', 'Lower bound': '24450' });
  await rolling.press('Add Rule');
  await expectRule('Your straddle 24500-NIFTY is moved up');
  for (const client of [primary, cutOff]) orderStreams.drop(client);
  moveTo(24_560);
  await expectOrders('BUY 130 CE 24500', 'BUY 130 PE 24500', 'SELL 130 CE 24550', 'SELL 130 PE 24550');
  await allAreHeard();
  for (const client of [primary, cutOff]) orderStreams.replay(client);
  await expectRule('Your straddle 24550-NIFTY is moved up');

  // The stop loss of the put follows its price down, outlives a reload, and is reached below its first level.
  at('11:30');
  const putRow = '//*[@role="row"][.//*[@col-id="derivativeType"]="PE"][.//*[@col-id="strikePrice"]="24550"]';
  const stopField = `::-p-xpath(${putRow}//input[@aria-label="SL"])`;
  const stopLevel = () => page.$eval(stopField, (input) => Number((input as HTMLInputElement).value));
  const firstLevel = Math.ceil(market.price(market.contract('NIFTY 11AUG2026 PE 24550')!)) + 22;
  await enter(page, stopField, String(firstLevel));
  await press(page, '.ag-row [aria-label="Click to Enable SL Trailing"]');
  await page.waitForSelector('.ag-row [aria-label="Click to Enable Fixed SL"]');
  at('12:30');
  moveTo(24_595);
  await expect.poll(stopLevel).toBeLessThan(firstLevel - 12);

  at('13:30');
  await page.reload();
  await expectRule('Your straddle 24550-NIFTY is moved up');
  await page.waitForSelector(stopField);
  await page.waitForSelector('tr[aria-current]');
  await allAreHeard();
  moveTo(24_525);
  await expectOrders('BUY 130 PE 24550');
  expect(primary.orders.at(-1)!.averagePrice).toBeLessThan(firstLevel);
  await expect.poll(activeRules).not.toContain('Your straddle');

  // A rally takes the MTM through its limit.
  await expect.poll(outOfLine).toEqual([]);
  at('14:30');
  const limit = Math.round(mtmOf(primary)) - 3000;
  await enter(page, '.MuiCard-root input[aria-label="SL"][placeholder="Enter SL"]', String(limit));
  await expectRule('If MTM goes below');
  at('15:20');
  await expectOrders();
  moveTo(24_700);
  await expectOrders(
    ...['BUY 130 CE 24550', 'BUY 260 CE 25000'],
    ...['SELL 130 CE 24750', 'SELL 130 CE 24800', 'SELL 130 CE 25250', 'SELL 130 PE 24200'],
  );

  // The last reconcile finds nothing to do. A press is dropped while the countdown's own pass runs.
  at('15:42');
  const reconcile = async () => {
    const notices = await noticesOf(page);
    if (!notices.some((text) => text.startsWith('All positions')))
      await press(accountsWindow, '[aria-label="Reconcile"]');
    return notices;
  };
  const inLine = family.map((client) => `All positions are reconciled for ${labelOf(client)}.`);
  await expect.poll(reconcile, { interval: 2000 }).toEqual(expect.arrayContaining(inLine));

  await expectOrders();
  expect(clients.map((client) => client.holdings())).toEqual(clients.map(() => ({})));
  const rejected = clients.filter(({ orders }) => orders.some(({ status }) => status === 'rejected'));
  expect(rejected.map(({ clientCode }) => clientCode)).toEqual([refusing.clientCode]);

  const mtms = clients.map((client) => expect.closeTo(mtmOf(client), 1));
  await expect.poll(() => rupeesIn(page, '//p[.="MTM :"]/following-sibling::p[1]')).toEqual([mtms[0]]);
  await expect
    .poll(() => rupeesIn(mtmWindow, '//dt[.="Current MTM"]/following-sibling::*[1]'))
    .toEqual([mtms[0]]);
  await expect.poll(() => rupeesIn(accountsWindow, '//tr[@class="account"]/td[3]')).toEqual(mtms);
  expect([spotWindow, payoffWindow].filter((window) => window.isClosed())).toEqual([]);
  expect(errors).toEqual([]);
});
