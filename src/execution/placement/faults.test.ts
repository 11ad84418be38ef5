import { enqueueSnackbar } from 'notistack';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { FaultKind, Sandbox } from '../../../sandbox';
import { seededRandom } from '../../../sandbox/random';
import { openSandbox } from '../../../sandbox/testing/openSandbox';
import { getOrderId } from '../../gateway';
import { logError } from '../../shell/logging/page';
import type { OrderResult } from '../records';
import { connectMainProcess, fillCache, openTraders } from '../testing/tradingPage';
import { createOrderPromises } from './createOrderPromises';

vi.mock('notistack', () => ({ enqueueSnackbar: vi.fn() }));
vi.mock('../../shell/logging/page', () => ({ logInfo: vi.fn(), logError: vi.fn() }));

/** SEED=… brings another market and other mishaps. */
const seed = Number(process.env.SEED) || 1;

const TICKETS = 120;
const AT_ONCE = 12;
const mishaps: [kind: FaultKind, chance: number][] = [
  ['refuse', 0.06],
  ['late', 0.05],
  ['dropRequest', 0.03],
  ['dropReply', 0.03],
  ['garbage', 0.02],
];

let sandbox: Sandbox;
beforeAll(async () => {
  sandbox = await openSandbox({ seed });
  connectMainProcess();
});
afterAll(async () => {
  globalThis.ipcBridge = undefined;
  await sandbox.stop();
});

it(`doubles no order and loses none in silence (SEED=${seed})`, async () => {
  const random = seededRandom(seed);
  const traders = openTraders(sandbox, 20, (place) => ({
    multiplier: 1 + (place % 2),
    tag: `Account ${place + 1}`,
  }));
  const cache = await fillCache(sandbox, traders);
  const contracts = sandbox.market.contracts.filter(({ underlying }) => underlying.name === 'NIFTY');
  for (const service of ['xts', 'multitrade', 'upstox', 'kotak', 'angelone', 'zerodha', 'greek', 'kambala']) {
    for (const [kind, chance] of mishaps)
      sandbox.faults.set(service, { kind, chance, delay: 30, on: 'POST' });
  }

  const outcomes: { accountId: number; tag: string; outcome: OrderResult | null }[] = [];
  const trade = async (ticket: number) => {
    const contract = contracts[Math.floor(random() * contracts.length)]!;
    const tag = `PV ${ticket}`;
    const executors = createOrderPromises({
      queryClient: cache,
      instrumentID: contract.ids.xts,
      orderQuantity: 65 * Math.ceil(random() * 30),
      orderSide: random() < 0.5 ? 'BUY' : 'SELL',
      tradingSymbol: contract.symbol,
      orderUniqueIdentifier: tag,
      returnExecutors: true,
    });
    await Promise.all(
      executors.map(async ({ brokerId, execute }) =>
        outcomes.push({ accountId: brokerId, tag, outcome: await execute() }),
      ),
    );
  };
  for (let first = 0; first < TICKETS; first += AT_ONCE) {
    const running = Array.from({ length: AT_ONCE }, (_, place) => trade(first + place));
    if (first % (3 * AT_ONCE) === 0) await sandbox.server.restart(20);
    await Promise.all(running);
  }
  expect(outcomes.length).toBeGreaterThan(2_000);

  const failures = vi
    .mocked(logError)
    .mock.calls.flatMap(([message, context]) =>
      message === 'Order Failed'
        ? (context as { account: string; tradingSymbol: string; failure: { isUnclear: boolean } })
        : [],
    );
  const notices = vi.mocked(enqueueSnackbar).mock.calls.map(([text]) => String(text));
  expect(failures).toHaveLength(outcomes.filter(({ outcome }) => !outcome).length);

  let unclear = 0;
  for (const { account, client } of traders) {
    const own = outcomes.filter(({ accountId }) => accountId === account.id);
    const ownFailures = failures.filter((failure) => failure.account === account.tag);
    const confirmed = own.filter(({ outcome }) => outcome);
    const unclearHere = ownFailures.filter(({ failure }) => failure.isUnclear).length;
    unclear += unclearHere;
    expect(ownFailures).toHaveLength(own.length - confirmed.length);
    expect(
      notices.filter((text) => text.startsWith(`${account.tag} : `) && text.includes('check')),
    ).toHaveLength(unclearHere);

    // What the broker has beyond the confirmed orders must be among the unclear ones.
    expect(client.orders.length).toBeGreaterThanOrEqual(confirmed.length);
    expect(client.orders.length).toBeLessThanOrEqual(confirmed.length + unclearHere);
    for (const tag of new Set(own.map((one) => one.tag))) {
      const wanted = own.filter((one) => one.tag === tag);
      expect(client.orders.filter((order) => order.tag === tag).length).toBeLessThanOrEqual(wanted.length);
    }
    if (client.broker === 'Greek') continue;
    const ids = confirmed.map(({ outcome }) => getOrderId(outcome!.result, outcome!.brokerAlias));
    expect(new Set(ids).size).toBe(ids.length);
    for (const id of ids) client.order(id);
  }
  expect(unclear).toBeGreaterThan(50);
});
