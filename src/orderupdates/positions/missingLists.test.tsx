// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Sandbox, startSandbox } from '../../../sandbox';
import { readAccountBooks } from '../../execution/underway';
import { positionsStoryKey } from '../../model';
import { accountsOf, openPlainDesktop } from '../testing/liveAccounts';
import { openStreamPage } from '../testing/streamPage';

await vi.hoisted(() => import('../../marketdata/testing/nodeSockets'));

let sandbox: Sandbox;
let closeDesktop: () => void;

beforeEach(async () => {
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
  closeDesktop = openPlainDesktop();
  sandbox = await startSandbox();
});
afterEach(async () => {
  closeDesktop();
  await sandbox.stop();
});

test('an account whose broker’s instrument list is missing is not taken for flat, and is known once it comes', async () => {
  const lastingFault = sandbox.faults.set('instruments', { kind: 'refuse', status: 503 });
  const kinds = ['xts', 'Upstox', 'Kotak', 'Zerodha', 'Greek'] as const;
  const holding = kinds.map((kind) => sandbox.exchange.open(kind));
  const empty = sandbox.exchange.open('Zerodha');
  const contract = sandbox.market.contracts.find(({ underlying }) => underlying.name === 'NIFTY')!;
  for (const client of holding) client.carry(contract, -65, 90);
  const clients = [...holding, empty];
  const page = openStreamPage(sandbox, { accounts: accountsOf(sandbox, clients) });
  const stories = () =>
    clients.map((_, place) => page.cache.getQueryData(positionsStoryKey(place + 1))?.data.length);
  await vi.waitFor(() => expect([stories()[0], stories()[5]]).toEqual([1, 0]));
  const areRead = () => Promise.all(clients.map((_, place) => readAccountBooks(page.cache, place + 1)));
  expect(await areRead()).toEqual([true, false, false, false, false, true]);
  expect(stories()).toEqual([1, undefined, undefined, undefined, undefined, 0]);

  // An empty account is no longer known to be so once it has traded.
  empty.place({ contract, side: 'SELL', quantity: 65, limitPrice: 0, triggerPrice: 0, tag: '' });
  await vi.waitFor(async () => expect((await areRead())[5]).toBe(false));
  expect(stories()[5]).toBeUndefined();

  lastingFault();
  await vi.waitFor(() => expect(stories()).toEqual([1, 1, 1, 1, 1, 1]), 15_000);
  page.close();
}, 30_000);
