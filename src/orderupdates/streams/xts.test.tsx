// @vitest-environment jsdom
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { act } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Sandbox, startSandbox, type TradingAccount } from '../../../sandbox';
import { openDesktop } from '../../marketdata/testing/desktop';
import { brokerAccountsKey, isBrokerEnableTriggredKey } from '../../model';
import { ipcBridge } from '../../shell/bridge/page';
import { chasePrice } from '../duties/chase';
import { allAreLive } from '../testing/liveAccounts';
import { InteractiveTestWorker, offerPort } from '../testing/port';
import { openStreamPage } from '../testing/streamPage';
import { socketRequest } from './xtsConnections';

await vi.hoisted(() => import('../../marketdata/testing/nodeSockets'));

let sandbox: Sandbox;
let page: ReturnType<typeof openStreamPage>;
let closeDesktop: (() => void) | undefined;

beforeEach(async () => {
  vi.stubGlobal('Worker', InteractiveTestWorker);
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
  sandbox = await startSandbox();
});
afterEach(async () => {
  page.close();
  closeDesktop?.();
  closeDesktop = undefined;
  await sandbox.stop();
});

const OPTION = 'NIFTY 18AUG2026 CE 24500';

const order = (client: TradingAccount, side: 'BUY' | 'SELL', lots = 1, tag = '') => {
  const contract = sandbox.market.contract(OPTION)!;
  return client.place({ contract, side, quantity: 65 * lots, limitPrice: 0, triggerPrice: 0, tag });
};

const openAccounts = (count: number) => {
  const clients = Array.from({ length: count }, () => sandbox.exchange.open('xts'));
  const accounts = clients.map((client, place) => ({
    ...sandbox.brokerAccount(client, place + 1),
    ...(place === 0 && { role: 'primary' }),
  }));
  return { clients, accounts };
};

const ways: [name: string, open: () => void][] = [
  ['in a plain browser', () => {}],
  [
    'through the pushes',
    () => {
      closeDesktop = openDesktop();
      Reflect.deleteProperty(ipcBridge()!, 'requestPort');
    },
  ],
  [
    'through the port and its worker',
    () => {
      closeDesktop = openDesktop();
      offerPort(ipcBridge()!);
    },
  ],
];

test.each(ways)(
  'each account hears of its own orders, and of what it has missed without a connection (%s)',
  async (_way, open) => {
    open();
    const { clients, accounts } = openAccounts(2);
    const [primary, family] = clients as [TradingAccount, TradingAccount];
    page = openStreamPage(sandbox, { accounts });
    const bothAreRight = () =>
      vi.waitFor(() => {
        expect(page.holdings(1)).toEqual(primary.holdings());
        expect(page.holdings(2)).toEqual(family.holdings());
      });
    await allAreLive(sandbox, clients, page);
    sandbox.orderStreams.xts.dismiss(family);
    await allAreLive(sandbox, clients, page);

    sandbox.orderStreams.xts.drop(family);
    order(family, 'SELL', 2, 'PV');
    await bothAreRight();

    order(family, 'SELL', 1, 'PV');
    order(primary, 'BUY', 3);
    await vi.waitFor(() => expect(family.orders).toHaveLength(3));
    expect(family.orders[2]).toMatchObject({ side: 'BUY', quantity: 195, tag: 'PV' });
    await bothAreRight();
  },
);

test('a reloaded page has nothing copied again, though the broker tells of the whole day', async () => {
  const { clients, accounts } = openAccounts(2);
  const [primary, family] = clients as [TradingAccount, TradingAccount];
  page = openStreamPage(sandbox, { accounts });
  await allAreLive(sandbox, clients, page);
  order(primary, 'BUY', 3);
  await vi.waitFor(() => expect(family.orders).toHaveLength(1));

  page.close();
  await vi.waitFor(() => expect(sandbox.orderStreams.xts.isHeard(primary)).toBe(false));
  page = openStreamPage(sandbox, { accounts });
  await allAreLive(sandbox, clients, page);
  sandbox.orderStreams.xts.replay(primary);
  order(primary, 'SELL', 1);
  await vi.waitFor(() => expect(family.orders).toHaveLength(2));
  expect(family.holdings()).toEqual({ [OPTION]: 130 });
});

test('a reloaded page ends the socket of an account that has gone', async () => {
  closeDesktop = openDesktop();
  const { clients, accounts } = openAccounts(2);
  const [primary, gone] = clients as [TradingAccount, TradingAccount];
  await ipcBridge()!.invoke('wsXtsInteractive', JSON.stringify(socketRequest(accounts[1]!)));
  await vi.waitUntil(() => sandbox.orderStreams.xts.isHeard(gone));
  page = openStreamPage(sandbox, { accounts: accounts.slice(0, 1) });
  await allAreLive(sandbox, [primary], page);
  await vi.waitFor(() => expect(sandbox.orderStreams.xts.isHeard(gone)).toBe(false));
});

test('says that an account without a token has no order updates', async () => {
  const [account] = openAccounts(1).accounts;
  page = openStreamPage(sandbox, { accounts: [{ ...account!, token: undefined }] });
  const notice = 'no order updates. The account is not logged in at its broker';
  await vi.waitFor(() => expect(page.notices()).toContain(notice));
});

test('says that there are no order updates where the server has not answered for ten seconds', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  const silent = createServer((connection) => connection.resume()).listen(0, '127.0.0.1');
  await once(silent, 'listening');
  const [account] = openAccounts(1).accounts;
  const interactive_url = `http://127.0.0.1:${(silent.address() as AddressInfo).port}/interactive`;
  page = openStreamPage(sandbox, {
    accounts: [{ ...account!, token: { ...account!.token, interactive_url } }],
  });
  await act(() => vi.advanceTimersByTimeAsync(9000));
  expect(page.notices()).not.toContain('no order updates');
  await act(() => vi.advanceTimersByTimeAsync(1000));
  expect(page.notices()).toContain('no order updates. The connection is down');
  vi.useRealTimers();
  silent.close();
});

test('what the primary has done while it was switched off is not copied later', async () => {
  const { clients, accounts } = openAccounts(2);
  const [primary, family] = clients as [TradingAccount, TradingAccount];
  page = openStreamPage(sandbox, { accounts });
  const switchPrimary = async (isOn: boolean) => {
    const [first, second] = accounts;
    page.cache.setQueryData(brokerAccountsKey, {
      data: [{ ...first!, copyTradeStatus: isOn ? 1 : 0 }, second!],
    });
    act(() => page.store().setIsMTMShow(isOn));
    await vi.waitUntil(() => sandbox.orderStreams.xts.isHeard(primary) === isOn);
  };
  await allAreLive(sandbox, clients, page);
  await switchPrimary(false);
  order(primary, 'BUY', 3);
  await switchPrimary(true);
  await allAreLive(sandbox, clients, page);
  sandbox.orderStreams.xts.replay(primary);
  order(primary, 'BUY', 1);
  await vi.waitFor(() => expect(family.orders.at(-1)?.quantity).toBe(65));
  expect(family.orders).toHaveLength(1);
});

test('moves an open order to the market five times, then takes it back', async () => {
  const { clients, accounts } = openAccounts(1);
  const [client] = clients as [TradingAccount];
  const changes: string[] = [];
  client.depth = 0;
  client.on('order', ({ limitPrice }, change) => changes.push(`${change} ${limitPrice}`));
  page = openStreamPage(sandbox, { accounts, settings: { open_order_type: 'Market Limit' } });
  await allAreLive(sandbox, clients, page);

  const contract = sandbox.market.contract(OPTION)!;
  client.place({ contract, side: 'BUY', quantity: 65, limitPrice: 10, triggerPrice: 0, tag: 'PV' });
  await vi.waitFor(() => expect(client.orders[0]?.status).toBe('cancelled'));
  const first = chasePrice({ side: 'BUY', limitPrice: 10 }, sandbox.market.price(contract));
  expect(changes.slice(0, 2)).toEqual(['new 10', `modified ${first}`]);
  expect(changes.map((change) => change.split(' ')[0])).toEqual([
    'new',
    ...Array(5).fill('modified'),
    'cancelled',
  ]);
});

test('says that the server has ended the session, unless the accounts are being changed', async () => {
  closeDesktop = openDesktop();
  const { clients, accounts } = openAccounts(1);
  page = openStreamPage(sandbox, { accounts });
  await allAreLive(sandbox, clients, page);
  page.cache.setQueryData(isBrokerEnableTriggredKey, true);
  sandbox.orderStreams.xts.drop(clients[0]!);
  await vi.waitFor(() => expect(sandbox.orderStreams.xts.isHeard(clients[0]!)).toBe(false));
  await allAreLive(sandbox, clients, page);
  expect(page.notices()).not.toContain('Interactive');

  page.cache.setQueryData(isBrokerEnableTriggredKey, false);
  sandbox.exchange.login(clients[0]!);
  const notice = `${clients[0]!.clientCode}: Disconnected from Interactive server, Regenerate token or press (Ctrl + R)`;
  await vi.waitFor(() => expect(page.notices()).toContain(notice));
});
