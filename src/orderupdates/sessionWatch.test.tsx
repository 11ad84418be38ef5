// @vitest-environment jsdom
import { render } from '@testing-library/react';
import { SnackbarProvider } from 'notistack';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Sandbox, startSandbox } from '../../sandbox';
import { tellLostLine } from '../marketdata/line/lostLines';
import { createStandingNotice } from '../marketdata/page';
import { applyDeploymentSettings, type BrokerAccount, streamAccountLabel } from '../model';
import { askBroker, connectPageGateway } from '../shell/gateway/page';
import { useSessionWatch } from './sessionWatch';
import { LIVE_KINDS } from './testing/liveAccounts';

let sandbox: Sandbox;
beforeEach(async () => {
  sandbox = await startSandbox();
  applyDeploymentSettings(sandbox.settings);
  connectPageGateway();
  const { setTimeout } = globalThis;
  const hurried = (run: () => void, delay = 0) => setTimeout(run, delay > 4000 && delay <= 5000 ? 50 : delay);
  vi.stubGlobal('setTimeout', Object.assign(hurried, setTimeout));
});
afterEach(async () => {
  vi.unstubAllGlobals();
  await sandbox.stop();
});

const Watch = ({ account }: { account: BrokerAccount }) => {
  useSessionWatch(account);
  return null;
};

test.each(LIVE_KINDS)(
  '%s: a session that the broker has ended is told until there is a new one',
  async (kind) => {
    const client = sandbox.exchange.open(kind);
    const page = (account: BrokerAccount) => (
      <SnackbarProvider>
        <Watch account={account} />
      </SnackbarProvider>
    );
    const account = sandbox.brokerAccount(client);
    const { baseElement, rerender, unmount } = render(page(account));
    await new Promise((settle) => setTimeout(settle, 300));
    expect(baseElement.textContent).toBe('');

    const renewed = sandbox.brokerAccount(client);
    tellLostLine(renewed.id);
    await vi.waitFor(() => expect(baseElement.textContent).toContain('the broker has ended the session'));
    // The session of an account that takes no part is not renewed, and nobody misses it.
    rerender(page({ ...account, copyTradeStatus: 0 }));
    await vi.waitFor(() => expect(baseElement.textContent).toBe(''));
    rerender(page(renewed));
    await vi.waitFor(() => expect(baseElement.textContent).toBe(''));
    unmount();
  },
);

test('a session that ends while it is looked at is looked at again once its line is lost', async () => {
  const client = sandbox.exchange.open('Upstox');
  const account = sandbox.brokerAccount(client);
  sandbox.faults.set('upstox', { kind: 'late', delay: 500, times: 1 });
  const { baseElement, unmount } = render(
    <SnackbarProvider>
      <Watch account={account} />
    </SnackbarProvider>,
  );
  await new Promise((settle) => setTimeout(settle, 300));
  sandbox.brokerAccount(client);
  tellLostLine(account.id);
  await vi.waitFor(() => expect(baseElement.textContent).toContain('the broker has ended the session'));
  unmount();
});

test('a session that works again is told of no more once the broker has taken a request', async () => {
  const account = sandbox.brokerAccount(sandbox.exchange.open('Upstox'));
  const takeBack = sandbox.faults.set('upstox', { kind: 'refuse' });
  const { baseElement, unmount } = render(
    <SnackbarProvider>
      <Watch account={account} />
    </SnackbarProvider>,
  );
  await vi.waitFor(() => expect(baseElement.textContent).toContain('the broker has ended the session'));
  takeBack();
  await askBroker('fetchXtsPositions', { reqPayload: {}, broker: account });
  await vi.waitFor(() => expect(baseElement.textContent).toBe(''));
  unmount();
});

test('a session that has ended is the one line about its account, whatever comes of it', async () => {
  const client = sandbox.exchange.open('Kotak');
  const account = sandbox.brokerAccount(client);
  const page = (present: BrokerAccount) => (
    <SnackbarProvider>
      <Watch account={present} />
    </SnackbarProvider>
  );
  const { baseElement, rerender, unmount } = render(page(account));
  const line = createStandingNotice('connection');
  line.show('no order updates', streamAccountLabel(account));
  await vi.waitFor(() => expect(baseElement.textContent).toContain('no order updates'));
  const renewed = sandbox.brokerAccount(client);
  tellLostLine(account.id);
  await vi.waitFor(() => expect(baseElement.textContent).toMatch(/^[^:]*: the broker has ended [^:]*$/));
  rerender(page(renewed));
  await vi.waitFor(() => expect(baseElement.textContent).toContain('no order updates'));
  line.takeDown();
  unmount();
});
