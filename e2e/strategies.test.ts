import type { Page } from 'puppeteer-core';
import { expect, it, onTestFinished } from 'vitest';
import type { TradingAccount } from '../sandbox';
import { enter, shownPositions, tremble } from './dayHands';
import { openDesktop, until } from './harness';
import { choose, click } from './mouse';
import { signIn } from './signIn';

const press = (page: Page, name: string) => click(page, `::-p-xpath(//button[.="${name}"])`);

/** Waits until there are `count` legs, each with a price. */
const pricedLegs = (page: Page, count: number) =>
  expect
    .poll(() =>
      page.$$eval('[aria-label^="Leg "] .price', (cells) =>
        cells.map((cell) => Number(cell.textContent) > 0),
      ),
    )
    .toEqual(Array(count).fill(true));

const chooseFor = (page: Page, leg: number, field: string, choice: string) =>
  choose(
    page,
    `[aria-label="Leg ${leg}"] [aria-label="${field}"]`,
    `::-p-xpath(//*[@role="option"][.="${choice}"])`,
  );

const typeInto = async (page: Page, leg: number, placeholder: string, text: string) => {
  await click(page, `[aria-label="Leg ${leg}"] [placeholder="${placeholder}"]`);
  await page.keyboard.type(text);
};

/** A sold far call at the market, a put bought with protection, and a call bought at a limit that fills. */
const composeCustomOrder = async (page: Page) => {
  await press(page, 'Custom');
  await press(page, 'Add Leg');
  await press(page, 'Add Leg');
  for (const [place, strike] of ['25500', '24000', '24500'].entries()) {
    await typeInto(page, place + 1, 'Select Strike', `${strike}\n`);
    if (place > 0) await click(page, `[aria-label="Leg ${place + 1}"] [aria-label="Sell"]`);
  }
  await chooseFor(page, 1, 'Expiry', '25 Aug');
  await chooseFor(page, 1, 'Multiplier', '2');
  await click(page, '[aria-label="Leg 2"] button::-p-text(CE)');
  await chooseFor(page, 2, 'Order Type', 'Market Protection');
  await typeInto(page, 2, 'Enter Limit Price', '10');
  await chooseFor(page, 3, 'Order Type', 'Limit');
  await typeInto(page, 3, 'Enter Limit Price', '400.05');
  await pricedLegs(page, 3);
};

const described = ({ orders }: TradingAccount) =>
  orders.map(({ side, quantity, contract }) => `${side} ${quantity} ${contract.symbol}`).sort();

it('strategies and a custom order arrive as shown, once each, on the primary and its copies', async () => {
  const desktop = await openDesktop();
  onTestFinished(() => desktop.stop());
  const { mainPage: page, sandbox } = desktop;
  await page.setViewport({ width: 1920, height: 1080 });
  await signIn(desktop, 1);
  onTestFinished(tremble(sandbox));
  const [primary, half, double] = ['XTS1', 'XTS2', 'XTS3'].map((code) => sandbox.exchange.account(code));

  /** Side, lots, expiry, type and strike of all legs so far. */
  const sent: string[] = [];
  const ordersOf = (factor: number) =>
    sent
      .map((leg) => leg.split(' '))
      .map(
        ([side, lots, day, ...option]) =>
          `${side} ${Number(lots) * 65 * factor} NIFTY ${day}AUG2026 ${option.join(' ')}`,
      )
      .sort();
  const place = async (legs: string[]) => {
    await pricedLegs(page, legs.length);
    await press(page, 'Place Order');
    sent.push(...legs);
    await expect.poll(() => [described(primary!), described(double!)]).toEqual([ordersOf(1), ordersOf(2)]);
  };

  await enter(page, '::-p-xpath(//input[@id=//label[.="Quantity"]/@for])', '65');
  await press(page, 'Prebuilt');
  await press(page, 'Bull Butterfly');
  await place(['BUY 1 11 CE 24750', 'SELL 2 11 CE 25000', 'BUY 1 11 CE 25250']);

  await press(page, 'PayOff');
  const payoff = await desktop.window('secondWindow');
  await payoff.locator('::-p-text(Break Even \\(upper\\))').wait();
  await payoff.waitForSelector('.recharts-area-curve');
  await payoff.close();

  await press(page, 'Long Calendar with Calls');
  await place(['SELL 1 11 CE 24700', 'BUY 1 25 CE 24700']);
  await press(page, 'Neutral');
  await press(page, 'Double Plateau');
  await place([
    ...['BUY 1 11 CE 24700', 'SELL 1 11 CE 24950', 'SELL 1 11 CE 25200', 'BUY 1 11 CE 25450'],
    ...['BUY 1 11 PE 24250', 'SELL 1 11 PE 24000', 'SELL 1 11 PE 23750', 'BUY 1 11 PE 23500'],
  ]);

  await composeCustomOrder(page);
  await place(['SELL 2 25 CE 25500', 'BUY 1 11 PE 24000', 'BUY 1 11 CE 24500']);
  const prices = Object.fromEntries(
    primary!.orders.slice(-3).map((order) => [order.contract.strike, order.limitPrice]),
  );
  expect(prices).toMatchObject({ 25500: 0, 24500: 400.05 });
  expect(prices[24_000]).toBeGreaterThan(0);

  // Half a lot cannot be ordered, and alone the sold legs of two lots would stand uncovered.
  expect(described(half!)).toEqual([]);

  // The broker takes both legs, and rejects them afterwards.
  await press(page, 'Prebuilt');
  await press(page, 'Bull Call Spread');
  await pricedLegs(page, 2);
  await until(() => sandbox.orderStreams.isHeard(primary!));
  await page.evaluate(() => {
    const { body } = document;
    new MutationObserver(() => {
      for (const notice of body.querySelectorAll('[role=alert]')) body.dataset.heard += notice.textContent;
    }).observe(body, { childList: true, subtree: true });
  });
  primary!.rejects = () => 'No margin';
  await press(page, 'Place Order');
  for (const strike of [24_500, 24_700]) {
    await expect
      .poll(() => page.evaluate(() => document.body.dataset.heard))
      .toMatch(new RegExp(`Order rejected for [^,]*${strike}[^,]*, reason: No margin`));
  }
});

it('a custom order arrives on paper, and the toolbar shows its payoff', async () => {
  const desktop = await openDesktop();
  onTestFinished(() => desktop.stop());
  const { mainPage: page } = desktop;
  await page.setViewport({ width: 1920, height: 1080 });
  await signIn(desktop, 0);
  await composeCustomOrder(page);
  await press(page, 'Place Order');
  // A paper limit order is filled by a tick. Above 24,500 the put stays within its protection.
  let ticks = 0;
  const afterTick = () => {
    desktop.sandbox.market.step({ NIFTY: 24_505 + 10 * (++ticks % 2) });
    return shownPositions(page);
  };
  await expect.poll(afterTick).toEqual(['CE 24500 65', 'CE 25500 -130', 'PE 24000 65']);

  await click(page, 'button[aria-label="Payoff Graph"]');
  const payoff = await desktop.window('secondWindow');
  await payoff.locator('::-p-text(Max-Loss : Unlimited)').wait();
});
