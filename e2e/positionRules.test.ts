import { expect, it, onTestFinished } from 'vitest';
import { demoUsers } from '../sandbox';
import { enter, positionsAfter, shownPositions } from './dayHands';
import { entryRuleHands } from './entryRuleHands';
import { openDesktop, until } from './harness';
import { choose, click } from './mouse';
import { signIn } from './signIn';

const columns = ['strikePrice', 'derivativeType', 'netQuantity', 'spotWiseSlTarget'].map((field) => ({
  field,
  hide: false,
}));

it.each([
  { where: 'on paper', user: 0 },
  { where: 'live, with an account that copies', user: 1 },
])('one rule of each form manages a straddle to its end $where', async ({ user }) => {
  const desktop = await openDesktop();
  onTestFinished(() => desktop.stop());
  const { mainPage: page, sandbox } = desktop;
  const { market, clock, exchange, orderStreams } = sandbox;
  const { store } = sandbox.accountService;
  const trader = () => store.byEmail(demoUsers[user]!.email)!;
  const settings = { ...trader().settings, positions_table_columns: JSON.stringify(columns) };
  store.save({ id: trader().id, settings });
  clock.stand();
  // The day begins at ten, however long the start has taken.
  clock.jump('2026-08-10T10:00:00');
  await page.setViewport({ width: 1920, height: 1080 });
  await signIn(desktop, user);

  // A market never stands quite still.
  let [spot, tremor] = [24_500, 0.05];
  const beat = setInterval(() => {
    tremor = -tremor;
    market.step({ NIFTY: spot + tremor });
  }, 200);
  onTestFinished(() => clearInterval(beat));

  const ordersAt = (code: string, share = 1) =>
    exchange
      .account(code)
      .orders.map(
        ({ side, quantity, contract }) => `${side} ${quantity / share} ${contract.type} ${contract.strike}`,
      );
  const paperOrders = () =>
    trader().paperOrders.map(({ transaction_type, quantity, tradingsymbol }) => {
      const { type, strike } = market.contract(tradingsymbol, 'PaperTrade')!;
      return `${transaction_type} ${quantity} ${type} ${strike}`;
    });
  const expected: string[] = [];
  const expectOrders = async (...orders: string[]) => {
    expected.push(...orders);
    for (const placed of user === 0 ? [paperOrders] : [() => ordersAt('XTS1'), () => ordersAt('XTS3', 2)]) {
      await expect.poll(() => placed().toSorted()).toEqual(expected.toSorted());
    }
    await expect.poll(() => shownPositions(page)).toEqual(positionsAfter(expected));
  };
  const { section, openTab } = entryRuleHands(page);
  const activeRules = () =>
    page.evaluate(() => document.querySelector('table[aria-label="Active Rules"]')?.textContent ?? '');
  const expectRule = (text: string) => expect.poll(activeRules).toContain(text);
  const press = (name: string) => click(page, `[aria-label="${name}"]`);

  await enter(page, '::-p-xpath(//label[.="Quantity"]/..//input)', '130');
  await press('Sell 24500 straddle');
  await expectOrders('SELL 130 CE 24500', 'SELL 130 PE 24500');

  // The straddle rolls after a reload, and is armed again while another tab is open.
  const rolling = section('Rolling rule 1');
  await rolling.choose('Strike', '24500');
  await rolling.fill({ 'Upper bound': '24550', 'Lower bound': '24450' });
  await rolling.press('Add Rule');
  await page.reload();
  await page.waitForSelector('tr[aria-current]');
  // The sell of a price rule is the answer of each account's own stream.
  if (user === 1)
    await until(() => ['XTS1', 'XTS3'].every((code) => orderStreams.isHeard(exchange.account(code))));
  await expectRule('Your straddle 24500-NIFTY is moved up if the Spot price goes above 24550');
  await openTab('Price Rules');
  spot = 24_560;
  await expectOrders('BUY 130 CE 24500', 'BUY 130 PE 24500', 'SELL 130 CE 24550', 'SELL 130 PE 24550');
  await expectRule(
    '24550-NIFTY is moved up if the Spot price goes above 24600 and down if the Spot price goes below 24500',
  );
  await openTab('Rolling Rules');
  await rolling.press('Delete Rule');

  await openTab('Price Rules');
  const check = section('Price rule 1');
  await check.fill({ Call: '100', Put: '200' });
  await check.press('Add Rule');
  await expectRule('When LTP of 24550CE-NIFTY is greater than 100, move to 24600CE');
  await openTab('Auto Delta');
  spot = 24_620;
  await expectOrders('BUY 130 CE 24550', 'SELL 130 CE 24600');
  await expectRule('When LTP of 24600CE-NIFTY is greater than 100');
  await openTab('Price Rules');
  await check.press('Delete Rule');

  // The call is worth twice the put.
  await openTab('Auto Delta');
  const delta = section('Auto delta rule');
  await delta.fill({ 'CE from': '50', 'CE to': '10', 'PE from': '-500', 'PE to': '0' });
  await delta.press('Save');
  await expectOrders('SELL 130 PE 24600');
  await expectRule('PE from -500 Delta → 0 DeltaShifts: 1/20');
  await delta.press('Delete Rule');

  await enter(
    page,
    `::-p-xpath(//*[@role="row"][.//*[@col-id="derivativeType"]="CE"]//input[@placeholder])`,
    '24640',
  );
  spot = 24_645;
  await expectOrders('BUY 130 CE 24600');

  await choose(page, '[aria-label="ATM SL action"]', '[role=option][data-value="E 0.5"]');
  await enter(page, 'input[aria-label="ATM SL"]', '170');
  await expectRule("If ATM reaches 170, all position's Exit (1/2) qty will get execute.");
  market.setVolatility({ NIFTY: 0.2 });
  await expectOrders('BUY 65 PE 24550', 'BUY 65 PE 24600');

  await press('Schedule Exit 100%');
  await page.waitForFunction(() => document.activeElement?.ariaLabel === 'Exit 100% Time');
  await page.keyboard.type('103000\n');
  await page.locator('::-p-text(Exit 100% at 10:30:00)').wait();
  clock.jump('2026-08-10T10:30:01');
  await expectOrders('BUY 65 PE 24550', 'BUY 65 PE 24600');
  await expect.poll(activeRules).toBe('');
});
