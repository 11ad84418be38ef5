import { afterAll, beforeAll, expect, it } from 'vitest';
import { demoUsers } from '../sandbox';
import { BrokersAlias } from '../src/model';
import { enter, shownPositions } from './dayHands';
import { type Desktop, openDesktop, until } from './harness';
import { click } from './mouse';
import { signIn } from './signIn';

const FAMILY_TRADER = 1;
const CALL = 'NIFTY 11AUG2026 CE 24500';
const PUT = 'NIFTY 11AUG2026 PE 24500';

let desktop: Desktop;
let spot = 24_500;
let beat: ReturnType<typeof setInterval>;
beforeAll(async () => {
  desktop = await openDesktop();
  await desktop.mainPage.setViewport({ width: 1920, height: 1080 });
  await signIn(desktop, FAMILY_TRADER);
  // A market never stands quite still, and a stop looks at a price when it has changed.
  let tremor = 0.1;
  beat = setInterval(() => {
    tremor = -tremor;
    desktop.sandbox.market.step({ NIFTY: spot + tremor });
  }, 400);
});
afterAll(() => {
  clearInterval(beat);
  return desktop.stop();
});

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
  spot = 24_500;
  sandbox.market.step({ NIFTY: spot });
  await mainPage.reload();
  await until(() => sandbox.orderStreams.isHeard(client));
  return client;
};

/** Moves the index, and waits until the option chain shows what the call costs then. */
const moveTo = async (NIFTY: number): Promise<number> => {
  const { sandbox, mainPage } = desktop;
  const shown = () => mainPage.$eval('[data-cell="24500CE"] .price', (cell) => Number(cell.textContent));
  spot = NIFTY;
  sandbox.market.step({ NIFTY });
  return until(async () => {
    const price = sandbox.market.price(sandbox.market.contract(CALL)!);
    return Math.abs((await shown()) - price) < 1 ? price : 0;
  });
};

const positions = () => shownPositions(desktop.mainPage);

const liveKinds = Object.values(BrokersAlias).filter((broker) => broker !== BrokersAlias.PAPERTRADE);

it.each(liveKinds)(
  'with a primary at %s prices move, a straddle is sold and its stop fires',
  async (broker) => {
    const { mainPage: page } = desktop;
    const client = await startWith(broker);
    await moveTo(24_500);
    const price = await moveTo(24_520);

    await click(page, '[aria-label="Sell 24500 straddle"]');
    await expect.poll(positions).toEqual(['CE 24500 -65', 'PE 24500 -65']);
    await enter(page, '.ag-row.CE [aria-label="SL"]', String(Math.ceil(price) + 20));

    await moveTo(24_530);
    expect(client.orders).toHaveLength(2);
    await moveTo(24_600);
    await expect.poll(positions).toEqual(['PE 24500 -65']);
    await moveTo(24_620);
    expect(
      client.orders.map(({ side, quantity, contract }) => `${side} ${quantity} ${contract.symbol}`).sort(),
    ).toEqual([`BUY 65 ${CALL}`, `SELL 65 ${CALL}`, `SELL 65 ${PUT}`]);
    expect(client.holdings()).toEqual({ [PUT]: -65 });
  },
);
