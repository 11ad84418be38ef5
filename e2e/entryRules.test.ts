import { expect, it, onTestFinished } from 'vitest';
import { demoUsers } from '../sandbox';
import { entryRuleHands } from './entryRuleHands';
import { openDesktop } from './harness';
import { signIn } from './signIn';

const entries = {
  time: ['SELL 130 NIFTY 11AUG2026 PE 24200'],
  atm: ['SELL 260 NIFTY 11AUG2026 CE 24700', 'BUY 260 NIFTY 11AUG2026 CE 24950'],
  ladder: ['CE 24600', 'PE 24400', 'CE 24650', 'PE 24350'].map(
    (option) => `BUY 130 NIFTY 11AUG2026 ${option}`,
  ),
};
const pair = ['SELL 40 SENSEX 13AUG2026 CE 80000'];
const calendar = ['SELL 130 NIFTY 18AUG2026 CE 24500'];
const ratio = ['SELL 260 NIFTY 11AUG2026 PE 24500', 'BUY 130 NIFTY 11AUG2026 CE 24500'];
const churning = ['SELL 130 NIFTY 11AUG2026 CE 24550'];

const opened = [...Object.values(entries).flat(), ...pair, ...calendar, ...ratio, ...churning];
const closed = [...pair, ...calendar, ...ratio, ...churning].map((order) =>
  order.replace(/BUY|SELL/, (side) => (side === 'BUY' ? 'SELL' : 'BUY')),
);
const doubled = (order: string) => order.replace(/\d+/, (quantity) => String(2 * Number(quantity)));

it.each([
  { where: 'on paper', user: 0 },
  { where: 'live, with an account that copies', user: 1 },
])('one rule of each form enters $where, and is stopped out after a reload', async ({ user }) => {
  const desktop = await openDesktop();
  const { mainPage: page, sandbox } = desktop;
  const { market, clock } = sandbox;
  clock.stand();
  // The day begins at ten, however long the start has taken.
  clock.jump('2026-08-10T10:00:00');
  // The indices tremble all the time: the engines look when a price has changed, and some rest after a look.
  let spot = 24_500;
  let frame = 0;
  const trembling = setInterval(
    () => market.step({ NIFTY: spot + (++frame % 2), SENSEX: 80_000 + (frame % 2) }),
    600,
  );
  onTestFinished(() => {
    clearInterval(trembling);
    return desktop.stop();
  });
  const { store } = sandbox.accountService;
  const { id, accounts } = store.byEmail(demoUsers[user]!.email)!;
  store.save({ id, accounts: accounts.filter(({ tag }) => tag === 'Primary' || tag === 'Double') });
  await page.setViewport({ width: 1280, height: 720 });
  await signIn(desktop, user);

  const ordersAt = (code: string) =>
    sandbox.exchange
      .account(code)
      .orders.map(({ side, quantity, contract }) => `${side} ${quantity} ${contract.symbol}`);
  const paperOrders = () =>
    store
      .byEmail(demoUsers[0]!.email)!
      .paperOrders.map(
        (order) =>
          `${order.transaction_type} ${order.quantity} ${market.contract(order.tradingsymbol, 'PaperTrade')?.symbol}`,
      );
  const expectOrders = async (expected: string[]) => {
    await expect
      .poll(() => (user === 0 ? paperOrders() : ordersAt('XTS1')).toSorted())
      .toEqual(expected.toSorted());
    if (user === 1)
      await expect.poll(() => ordersAt('XTS3').toSorted()).toEqual(expected.map(doubled).toSorted());
  };

  const { setAll, openTab } = entryRuleHands(page);
  await setAll();
  await openTab('Straddle');
  const text = () => page.evaluate(() => document.body.textContent);
  for (const sentence of [/At 10:01:00 AM SELL/, /Spot Price.*24502/, /When the ATM.*150/]) {
    await expect.poll(text).toMatch(sentence);
  }

  spot = 24_503;
  market.setVolatility({ NIFTY: 0.14, SENSEX: 0.14 });
  await expectOrders(opened.filter((order) => !entries.time.includes(order)));
  clock.jump('2026-08-10T10:01:00');
  await expectOrders(opened);

  await page.reload();
  await page.locator('tr[aria-current]').wait();
  market.setVolatility({ NIFTY: 0.22, SENSEX: 0.22 });
  await expectOrders([...opened, ...closed]);
});
