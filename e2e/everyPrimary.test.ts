import { afterAll, beforeAll, expect, it } from 'vitest';
import { demoUsers } from '../sandbox';
import { BrokersAlias } from '../src/model';
import { type Desktop, openDesktop, until } from './harness';
import { signIn } from './signIn';

const FAMILY_TRADER = 1;
const CALL = 'NIFTY 11AUG2026 CE 24500';
const PUT = 'NIFTY 11AUG2026 PE 24500';

let desktop: Desktop;
beforeAll(async () => {
  desktop = await openDesktop();
  await desktop.mainPage.setViewport({ width: 1920, height: 1080 });
  await signIn(desktop, FAMILY_TRADER);
});
afterAll(() => desktop.stop());

/** Leaves the trader one new account, which is the primary when the page has started again. */
const startWith = async (broker: BrokersAlias) => {
  const { sandbox, mainPage } = desktop;
  const client = sandbox.exchange.open(broker);
  const { store } = sandbox.accountService;
  const account = {
    ...sandbox.brokerAccount(client, sandbox.exchange.accounts.size),
    role: 'primary' as const,
  };
  store.save({ id: store.byEmail(demoUsers[FAMILY_TRADER]!.email)!.id, accounts: [account] });
  sandbox.market.step({ NIFTY: 24_500 });
  await mainPage.reload();
  await until(() => sandbox.orderStreams.isHeard(client));
  return client;
};

/** Moves the index, and waits until the option chain shows what the call costs then. */
const moveTo = async (NIFTY: number): Promise<number> => {
  const { sandbox, mainPage } = desktop;
  const shown = () => mainPage.$eval('[data-cell="24500CE"] .price', (cell) => Number(cell.textContent));
  return until(async () => {
    sandbox.market.step({ NIFTY });
    const price = sandbox.market.price(sandbox.market.contract(CALL)!);
    return Math.abs((await shown()) - price) < 1 ? price : 0;
  });
};

const positions = () =>
  desktop.mainPage.$$eval('section .ag-row', (rows) =>
    rows.map((row) =>
      ['derivativeType', 'netQuantity']
        .map((column) => row.querySelector(`[col-id=${column}]`)?.textContent)
        .join(' '),
    ),
  );

const liveKinds = Object.values(BrokersAlias).filter((broker) => broker !== BrokersAlias.PAPERTRADE);

it.each(liveKinds)(
  'with a primary at %s prices move, a straddle is sold and its stop fires',
  async (broker) => {
    const { mainPage: page } = desktop;
    const client = await startWith(broker);
    await moveTo(24_500);
    const price = await moveTo(24_520);

    await page.locator('[aria-label="Sell 24500 straddle"]').click();
    await expect.poll(positions).toEqual(['CE -65', 'PE -65']);
    await page.locator('section [aria-label="SL"]').click();
    await page.keyboard.type(String(Math.ceil(price) + 20));
    await page.keyboard.press('Enter');

    await moveTo(24_530);
    expect(client.orders).toHaveLength(2);
    await moveTo(24_600);
    await expect.poll(positions).toEqual(['PE -65']);
    await moveTo(24_620);
    expect(
      client.orders.map(({ side, quantity, contract }) => `${side} ${quantity} ${contract.symbol}`).sort(),
    ).toEqual([`BUY 65 ${CALL}`, `SELL 65 ${CALL}`, `SELL 65 ${PUT}`]);
    expect(client.holdings()).toEqual({ [PUT]: -65 });
  },
);
