import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { Sandbox, TradingAccount } from '../sandbox';
import { placeCustomSell } from '../src/execution/flows/customOrders';
import { fillCache, openTraders } from '../src/execution/testing/tradingPage';
import { applyDeploymentSettings } from '../src/model';
import type { IpcBridge } from '../src/shell/bridge/page';
import { type Desktop, openDesktop } from './harness';

vi.mock('notistack', () => ({ enqueueSnackbar: vi.fn() }));

let desktop: Desktop;
let sandbox: Sandbox;
beforeAll(async () => {
  desktop = await openDesktop();
  sandbox = desktop.sandbox;
  applyDeploymentSettings(sandbox.settings);
  // The flow runs here, and every order of it leaves through the bridge of the program's own page.
  const invoke = (...call: Parameters<IpcBridge['invoke']>) =>
    desktop.mainPage.evaluate(([channel, ...values]) => ipcBridge!.invoke(channel, ...values), call);
  globalThis.ipcBridge = { invoke } as unknown as IpcBridge;
});
afterAll(async () => {
  globalThis.ipcBridge = undefined;
  await desktop.stop();
});

const LOT = 65;
const SLICE = 27 * LOT;
const RATE = 5;

/** "BUY 1755 NIFTY 11AUG2026 CE 25000" */
const described = ({ orders }: TradingAccount) =>
  orders.map(({ side, quantity, contract }) => `${side} ${quantity} ${contract.symbol}`);

it('one hedged sell reaches twenty accounts of every kind, once each, hedges first and at their rate', async () => {
  const traders = openTraders(sandbox, 20, (place) => ({
    multiplier: 1 + (place % 3),
    copy_to: place === 9 ? 1 : 0,
    rate_limit: place % 4 === 3 ? RATE : null,
  }));
  const cache = await fillCache(sandbox, traders, {
    open_order_type: 'Market Protection',
    limit_price: 5,
  });
  const stamps = new Map<string, number>();
  const [contract] = sandbox.market.contracts.filter(
    ({ underlying, type }) => underlying.name === 'NIFTY' && type === 'CE',
  );
  const { expiryWord } = contract!;
  await placeCustomSell(
    {
      tradingSymbol: `NIFTY ${expiryWord} CE 24500`,
      quantity: 2 * SLICE + LOT,
      isHedge: true,
      hedgeDistance: 500,
    },
    {
      cache,
      setTimestamp: (orderId, time) => stamps.set(orderId, time),
      thirdPartyBroker: 'xts',
      strikePriceMapper: new Map(),
      instrumentName: 'NIFTY',
      instrumentExpiry: '',
    },
  );

  for (const [place, { account, client }] of traders.entries()) {
    const factor = place === 0 ? 1 : account.multiplier!;
    const shift = place === 9 ? 50 : 0;
    const quantities = [...Array(2 * factor).fill(SLICE), factor * LOT];
    const expected = quantities.flatMap((quantity) => [
      `BUY ${quantity} NIFTY ${expiryWord} CE ${25_000 + shift}`,
      `SELL ${quantity} NIFTY ${expiryWord} CE ${24_500 + shift}`,
    ]);
    expect(described(client).toSorted(), `${account.brokerName} ${account.id}`).toEqual(expected.toSorted());

    // A sell leaves only after its hedge has been answered.
    let uncovered = 0;
    for (const { side } of client.orders) {
      uncovered += side === 'SELL' ? 1 : -1;
      expect(uncovered).toBeLessThanOrEqual(0);
    }
    // Every order is protected by the prices of the primary's feed, whatever the account's broker.
    expect(client.orders.every(({ limitPrice }) => limitPrice > 0)).toBe(true);

    const times = client.orders.map(({ placedAt }) => placedAt).toSorted((one, other) => one - other);
    // On a busy machine an order may arrive late, and the next ones soon after. Without a rate they all come at once.
    const isTooFast = times.some((time, order) => order >= RATE && time - times[order - RATE]! < 500);
    if (account.rate_limit) expect(isTooFast).toBe(false);
  }
  const ids = traders.flatMap(({ client }) =>
    client.broker === 'Greek' ? [] : client.orders.map(({ id }) => id),
  );
  expect([...stamps.keys()].toSorted()).toEqual(ids.toSorted());
});
