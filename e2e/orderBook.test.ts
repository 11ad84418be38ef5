import type { KeyInput } from 'puppeteer-core';
import { expect, it, onTestFinished } from 'vitest';
import { demoUsers } from '../sandbox';
import { openDesktop, until } from './harness';
import { choose, click } from './mouse';
import { signIn } from './signIn';

it('places, changes, cancels and repeats orders', async () => {
  const desktop = await openDesktop();
  onTestFinished(() => desktop.stop());
  const { mainPage: page, sandbox } = desktop;
  const { store } = sandbox.accountService;
  const user = store.byEmail(demoUsers[1]!.email)!;
  // With a limit price an order can be changed.
  store.save({
    id: user.id,
    settings: { ...user.settings, open_order_type: 'Market Protection', limit_price: 10 },
  });
  const [primary, , double] = user.accounts.map(({ client_code }) => sandbox.exchange.account(client_code!));
  for (const client of [primary!, double!]) client.depth = 0;
  const ordersOf = (client = primary!) =>
    client.orders.map(({ side, quantity, status }) => `${side} ${quantity} ${status}`);

  const press = (name: string) => click(page, `button[aria-label="${name}"]`);
  const pressWithControl = async (...keys: KeyInput[]) => {
    await page.keyboard.down('Control');
    for (const key of keys) await page.keyboard.press(key);
    await page.keyboard.up('Control');
  };
  await page.setViewport({ width: 1920, height: 1080 });
  await signIn(desktop, 1);
  await until(() => [primary!, double!].every(sandbox.orderStreams.isHeard));
  // Without a price to protect, the order would go at the market.
  await until(() => page.$eval('[data-cell="24500CE"] .price', (cell) => Number(cell.textContent) > 0));
  await click(page, '[role=tab]::-p-text(Order Book)');
  await press('Buy 24500 CE');
  await expect.poll(() => ordersOf()).toEqual(['BUY 65 open']);

  // The quantity is copied with the keyboard and serves as a price. The clipboard is written in its own time.
  await page
    .browserContext()
    .overridePermissions(new URL(page.url()).origin, ['clipboard-read', 'clipboard-sanitized-write']);
  await until(async () => {
    await click(page, '[role="gridcell"][col-id="quantity"]');
    await pressWithControl('c');
    return page.evaluate(async () => (await navigator.clipboard.readText()) === '65');
  });
  await press('Modify Order');
  const priceField = '::-p-xpath(//label[.="Limit Price"]/..//input)';
  await click(page, priceField);
  await pressWithControl('a', 'v');
  await expect.poll(() => page.$eval(priceField, (input) => (input as HTMLInputElement).value)).toBe('65');
  await page.keyboard.press('Enter');
  await expect.poll(() => primary!.orders[0]).toMatchObject({ limitPrice: 65, quantity: 65 });
  await page.locator('::-p-text(Replaced)').wait();

  // An order goes again only to the account that lacks it: the others still have their copies.
  await press('Cancel Order');
  await page.locator('::-p-text(was cancelled at the primary alone)').wait();
  await press('Retry Order With 65 Quantity');
  await expect.poll(() => ordersOf()).toEqual(['BUY 65 cancelled', 'BUY 65 open']);
  expect(ordersOf(double)).toEqual(['BUY 130 open']);

  double!.cancelAll();
  await choose(page, '::-p-xpath(//*[.="Broker"]/..//*[@role="combobox"])', '[role=option]::-p-text(Double)');
  await press('Retry Order With 130 Quantity');
  await expect.poll(() => ordersOf(double)).toEqual(['BUY 130 cancelled', 'BUY 130 open']);
  expect(ordersOf()).toHaveLength(2);
});
