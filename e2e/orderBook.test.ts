import type { KeyInput } from 'puppeteer-core';
import { expect, it } from 'vitest';
import { demoUsers } from '../sandbox';
import { openDesktop } from './harness';
import { signIn } from './signIn';

it('places, changes, cancels and repeats orders', async () => {
  const desktop = await openDesktop();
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

  const press = (name: string) => page.locator(`::-p-aria(${name})`).click();
  const pressWithControl = async (...keys: KeyInput[]) => {
    await page.keyboard.down('Control');
    for (const key of keys) await page.keyboard.press(key);
    await page.keyboard.up('Control');
  };
  await page.setViewport({ width: 1920, height: 1080 });
  await signIn(desktop, 1);
  await press('Order Book[role="tab"]');
  await press('Buy 24500 CE');
  await expect.poll(() => ordersOf()).toEqual(['BUY 65 open']);

  // The quantity, copied with the keyboard, does for a price.
  await page.locator('[role="gridcell"][col-id="OrderQuantity"]').click();
  await pressWithControl('c');
  await press('Modify Order');
  await page.locator('::-p-aria(Limit Price)').click();
  await pressWithControl('a', 'v');
  await page.keyboard.press('Enter');
  await expect.poll(() => primary!.orders[0]).toMatchObject({ limitPrice: 65, quantity: 65 });
  await page.locator('::-p-text(Replaced)').wait();

  await press('Cancel Order');
  await press('Retry Order With 65 Quantity[role="button"]');
  await expect.poll(() => ordersOf()).toEqual(['BUY 65 cancelled', 'BUY 65 open']);
  await expect.poll(() => ordersOf(double)).toEqual(['BUY 130 open', 'BUY 130 open']);

  // From the book of an account that copies, the order goes there alone.
  double!.cancelAll();
  await press('Broker');
  await press('Double');
  // The list takes every click until it has faded.
  await page.waitForSelector('[role="listbox"]', { hidden: true });
  await press('Retry Order With 130 Quantity[role="button"]');
  await expect
    .poll(() => ordersOf(double))
    .toEqual(['BUY 130 cancelled', 'BUY 130 cancelled', 'BUY 130 open']);
  expect(ordersOf()).toHaveLength(2);
  await desktop.stop();
});
