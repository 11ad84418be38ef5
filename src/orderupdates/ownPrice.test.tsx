// @vitest-environment jsdom
import { enqueueSnackbar } from 'notistack';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Contract, type Sandbox, startSandbox, type TradingAccount } from '../../sandbox';
import { createOrderPromises } from '../execution/page';
import { pause } from '../model';
import { accountsOf, allAreLive } from './testing/liveAccounts';
import { openStreamPage } from './testing/streamPage';

await vi.hoisted(() => import('../marketdata/testing/nodeSockets'));
vi.mock('notistack', async (original) => ({ ...(await original<object>()), enqueueSnackbar: vi.fn() }));

/** At Greek no answer names its order. */
const KINDS = ['xts', 'Greek', 'Zerodha'] as const;
/** Each test has a strike of its own, because only the first notice about an option is shown. */
const strikes = [24_500, 24_600, 24_700, 24_400, 24_800];

let sandbox: Sandbox;
let clients: TradingAccount[];
let page: ReturnType<typeof openStreamPage>;
let contract: Contract;
/** Far below the market. */
let ownPrice: number;

const openPage = async () => {
  page = openStreamPage(sandbox, {
    accounts: accountsOf(sandbox, clients),
    settings: { open_order_type: 'Market Limit' },
  });
  await allAreLive(sandbox, clients, page);
};

beforeEach(async () => {
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
  sandbox = await startSandbox();
  clients = KINDS.map((kind) => sandbox.exchange.open(kind));
  await openPage();
  contract = sandbox.market.contract(`NIFTY 18AUG2026 CE ${strikes.pop()}`)!;
  ownPrice = Math.round(sandbox.market.price(contract)) - 20;
});
afterEach(async () => {
  page.close();
  await sandbox.stop();
});

const buy = (limitPrice?: number) =>
  Promise.all(
    createOrderPromises({
      queryClient: page.cache,
      instrumentID: contract.ids.xts,
      orderQuantity: 65,
      orderSide: 'BUY',
      tradingSymbol: contract.symbol,
      ...(limitPrice && { orderType: 'Limit', limitPrice }),
    }),
  );

const pricesAt = ({ orders }: TradingAccount) => orders.map(({ limitPrice }) => limitPrice);

test.each([
  { when: 'on its page', reload: async () => {} },
  {
    when: 'on the next one',
    reload: async () => {
      dispatchEvent(new Event('pagehide'));
      page.close();
      await openPage();
    },
  },
])(
  'an order at the trader’s own price waits there $when, and only the others follow the market',
  async ({ reload }) => {
    for (const client of clients) client.depth = 0;
    await buy(ownPrice);
    await reload();
    await buy();
    const market = pricesAt(clients[0]!)[1]!;
    await vi.waitFor(() => {
      for (const client of clients) expect(pricesAt(client)[1]).toBeGreaterThan(market);
    });
    await pause(1000);
    expect(clients.map((client) => pricesAt(client)[0])).toEqual(KINDS.map(() => ownPrice));
  },
);

test('an order whose price the trader changes waits at the new one, and is sent again there', async () => {
  for (const client of clients) client.depth = 0;
  await buy(ownPrice);
  await pause(500);
  for (const client of clients) client.modify(client.orders[0]!.id, { limitPrice: ownPrice - 5 });
  await pause(1000);
  expect(clients.map(pricesAt)).toEqual(KINDS.map(() => [ownPrice - 5]));
  for (const client of clients) client.reject(client.orders[0]!.id, 'The price is out of range');
  await vi.waitFor(
    () => expect(clients.map((client) => pricesAt(client)[1])).toEqual(KINDS.map(() => ownPrice - 5)),
    5000,
  );
});

test.each(['rejects', 'cancels'] as const)(
  'an order that the broker %s is sent again at the trader’s own price, and its last refusal is told',
  async (ends) => {
    const reason = ends === 'rejects' ? 'The price is out of range' : 'Self Trade';
    for (const client of clients) client[ends] = () => reason;
    await buy(ownPrice);
    const tries = ends === 'rejects' ? 3 : 6;
    await vi.waitFor(() => expect(pricesAt(clients[0]!)).toEqual(Array(tries).fill(ownPrice)), 5000);
    await pause(500);
    expect(clients.flatMap(pricesAt).filter((price) => price !== ownPrice)).toEqual([]);
    const told = vi.mocked(enqueueSnackbar).mock.calls.map(([text]) => String(text));
    expect(told.filter((text) => text.includes(contract.symbol) && text.includes(reason))).not.toEqual([]);
  },
);
