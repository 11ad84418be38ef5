// @vitest-environment jsdom
import { closeSnackbar, enqueueSnackbar } from 'notistack';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Contract, type Sandbox, startSandbox, type TradingAccount } from '../../sandbox';
import { quoteKey } from '../marketdata';
import { applyDeploymentSettings, brokerAccountsKey, positionsStoryKey, userSettingsKey } from '../model';
import { clearAllLocalStorageData, createQueryCache, getInstrumentData } from '../model/page';
import { writeSlTarget } from '../orderupdates/page';
import { accountsOf, LIVE_KINDS, openPlainDesktop } from '../orderupdates/testing/liveAccounts';
import { connectPageGateway } from '../shell/gateway/page';
import { AnyWorker, type DayPage, openPage } from './testing/common/page';
import { guardStorage, guardSurroundings, pass, stopClock } from './testing/common/pageLife';
import { LOT, trade } from './testing/familyPage';

await vi.hoisted(() => import('../marketdata/testing/nodeSockets'));
vi.mock('notistack', async (original) => ({
  ...(await original<object>()),
  enqueueSnackbar: vi.fn(),
  closeSnackbar: vi.fn(),
}));

let sandbox: Sandbox;
let client: TradingAccount;
let page: DayPage;
let leaveDesktop: () => void;
let beat: ReturnType<typeof setInterval>;
/** Where the index stands still, except for a tremor. */
let spot: number;
/** The notices that stay until they are taken down. */
let standing: Map<unknown, string>;

const load = () => {
  const cache = createQueryCache();
  cache.setQueryData(userSettingsKey, { isNetWise: 1 });
  cache.setQueryData(brokerAccountsKey, { data: accountsOf(sandbox, [client]) });
  page = openPage(cache);
};
const isLive = ({ ids }: Contract) =>
  Boolean(
    page.cache.getQueryData(positionsStoryKey(1)) && page.cache.getQueryData(quoteKey(ids[client.broker])),
  );

/** Each trouble leaves the page without prices for at least 20 seconds of the market. */
const troubles: Record<string, () => void> = {
  'the line drops': () => void sandbox.server.restart(20_000),
  'the line falls silent': () => sandbox.server.silence(),
  'the line cannot be opened': () => {
    page.end();
    void sandbox.server.restart(80_000);
    load();
  },
};

beforeEach(async () => {
  stopClock();
  guardStorage();
  vi.stubGlobal('Worker', AnyWorker);
  vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
  standing = new Map();
  vi.mocked(enqueueSnackbar).mockImplementation((text: unknown, { persist }: { persist?: boolean } = {}) => {
    const key = standing.size + Math.random();
    if (persist) standing.set(key, String(text));
    return key;
  });
  vi.mocked(closeSnackbar).mockImplementation((key) => void standing.delete(key));
  sandbox = await startSandbox();
  applyDeploymentSettings(sandbox.settings);
  connectPageGateway();
  await getInstrumentData();
  leaveDesktop = openPlainDesktop();
  guardSurroundings();
  spot = 24_500;
  let tremor = 0.05;
  beat = setInterval(() => {
    tremor = -tremor;
    sandbox.market.step({ NIFTY: spot + tremor });
  }, 1000);
});
afterEach(async () => {
  clearInterval(beat);
  page.end();
  await pass(5000);
  leaveDesktop();
  await Promise.all([sandbox.stop(), pass(1000)]);
  clearAllLocalStorageData();
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test.each(LIVE_KINDS)('%s: a stop passed without prices closes what is still held, once', async (kind) => {
  client = sandbox.exchange.open(kind);
  const shorts = Object.entries(troubles).map(([trouble, begin], place) => {
    const contract = sandbox.market.contract(`NIFTY 11AUG2026 CE ${24_400 + 100 * place}`)!;
    client.carry(contract, -2 * LOT, 100);
    return { trouble, begin, contract };
  });
  // A new line has its prices long before the books are there.
  const service = kind === 'AngleOne' ? 'angelone' : kind.toLowerCase();
  sandbox.faults.set(service, { kind: 'late', delay: 700, on: /^(?!.*socket)/ });
  load();
  await pass(30_000, () => shorts.every(({ contract }) => isLive(contract)));

  for (const { trouble, begin, contract } of shorts) {
    const value = sandbox.market.price(contract) + 10;
    writeSlTarget(page.cache, 'sl', contract.ids[kind], { value, qty: '1 E', isManual: true });
    await pass(1000);
    expect([...standing.values()], trouble).toEqual([]);
    begin();
    // The trader closes a half at his broker, and the market passes the stop.
    trade(client, contract.symbol, 1);
    spot += 60;
    const isTold = () => /no prices|Reconnecting market data/.test([...standing.values()].join());
    await pass(25_000, isTold);
    expect(isTold(), trouble).toBe(true);
    await pass(150_000, () => !client.holdings()[contract.symbol]);
    await pass(5000);
    const orders = client.orders.filter((order) => order.contract === contract);
    expect(
      orders.map(({ side, quantity }) => `${side} ${quantity}`),
      trouble,
    ).toEqual(['BUY 65', 'BUY 65']);
    // The line of the orders may come back later than that of the prices.
    await pass(30_000, () => standing.size === 0);
    expect([...standing.values()], trouble).toEqual([]);
  }
});
