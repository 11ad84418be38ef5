import { render } from '@testing-library/react';
import { enqueueSnackbar } from 'notistack';
import type { ReactNode } from 'react';
import { MemoryRouter } from 'react-router';
import { vi } from 'vitest';
import type { Sandbox, TradingAccount } from '../../../sandbox';
import { useExitAllPositions, useExitMultiplePositions } from '../../execution/page';
import { quoteKey } from '../../marketdata';
import {
  applyDeploymentSettings,
  type BrokerAccount,
  brokerAccountsKey,
  indexContractExpirationsKey,
  storedAccessToken,
  type UserSettings,
  userSettingsKey,
} from '../../model';
import { createQueryCache, setLocalStorageData } from '../../model/page';
import { allAreLive } from '../../orderupdates/testing/liveAccounts';
import { StreamProviders } from '../../orderupdates/testing/StreamProviders';
import { fetchUserLogin } from '../../shell/account/accountActions';
import { connectPageGateway } from '../../shell/gateway/page';
import { useCancelAllOrder } from '../reconcile/cancelAll';
import { useLogInAccount, useSaveAccount } from '../reconcile/saveAccount';
import { useReconcileEngine } from '../reconcile/useReconcileEngine';
import { useSafeExit } from '../reconcile/useSafeExit';
import { LOT } from './common/options';

export { LOT };
export const option = (type: 'CE' | 'PE', strike: number) => `NIFTY 18AUG2026 ${type} ${strike}`;

/** Places a market order at the broker, past the program. */
export const trade = (client: TradingAccount, symbol: string, lots: number, tag = '') =>
  client.place({
    contract: client.market.contract(symbol)!,
    side: lots > 0 ? 'BUY' : 'SELL',
    quantity: Math.abs(lots) * LOT,
    limitPrice: 0,
    triggerPrice: 0,
    tag,
  });

/** The texts of all notices so far; the test file mocks `enqueueSnackbar`. */
export const notices = (): string[] => vi.mocked(enqueueSnackbar).mock.calls.map(([text]) => String(text));

/** A lane's rest, the wait before the books are read, and the poll of a safe exit take a twentieth of their time. */
export const shortenWaits = (): void => {
  const original = globalThis.setTimeout;
  const hurried = (run: () => void, delay = 0, ...values: []) =>
    original(run, [1000, 4000, 6000].includes(delay) ? delay / 20 : delay, ...values);
  vi.stubGlobal('setTimeout', Object.assign(hurried, original));
};

/** Signs a user in who has these clients as his accounts, with ids from 1. The first is the primary. */
export const signInFamily = async (
  sandbox: Sandbox,
  clients: TradingAccount[],
  fieldsOf: (place: number) => Partial<BrokerAccount> = () => ({}),
) => {
  applyDeploymentSettings(sandbox.settings);
  connectPageGateway();
  const login = { email: 'head@family.test', password: 'Family@123' };
  const { accountService } = sandbox;
  const user = accountService.register(login.email, login.password, { isEmailVerified: 1 });
  for (const [place, client] of clients.entries()) {
    const { token, ...account } = sandbox.brokerAccount(client, place + 1);
    accountService.saveAccount(user, { ...account, ...fieldsOf(place) }, { token_Data: token! });
  }
  setLocalStorageData(storedAccessToken, (await fetchUserLogin(login)).access_token);
  return user;
};

const useHands = () => ({
  ...useSafeExit(),
  reconcile: useReconcileEngine().mutateAsync,
  placeLegs: useExitMultiplePositions().mutateAsync,
  exitAll: useExitAllPositions().mutateAsync,
  cancelAll: useCancelAllOrder(false).mutateAsync,
  saveAccount: useSaveAccount(),
  logInAccount: useLogInAccount(),
});

const Hands = ({ onDraw }: { onDraw: (hands: ReturnType<typeof useHands>) => void }) => {
  onDraw(useHands());
  return null;
};

/** The main page with the order streams of these accounts, once the copying ones, first in the list, are live. */
export const openFamilyPage = async (
  sandbox: Sandbox,
  accounts: BrokerAccount[],
  { settings = {}, children }: { settings?: UserSettings; children?: ReactNode } = {},
) => {
  const cache = createQueryCache();
  cache.setQueryData(userSettingsKey, settings);
  cache.setQueryData(brokerAccountsKey, { data: structuredClone(accounts) });
  for (const contract of sandbox.market.contracts) {
    cache.setQueryData(quoteKey(contract.ids.xts), sandbox.market.price(contract));
  }
  const hands = {} as ReturnType<typeof useHands>;
  const { unmount } = render(
    <StreamProviders cache={cache}>
      <Hands onDraw={(drawn) => Object.assign(hands, drawn)} />
      {children}
    </StreamProviders>,
    { wrapper: MemoryRouter },
  );
  const copying = accounts.filter(({ copyTradeStatus }) => copyTradeStatus);
  const clients = copying.map(({ client_code }) => sandbox.exchange.account(client_code!));
  await allAreLive(sandbox, clients, { cache });
  await vi.waitUntil(() => cache.getQueryData(indexContractExpirationsKey));
  return {
    cache,
    hands,
    /** Ends the page and with it its safe exits, as a reload does. */
    close: () => {
      unmount();
      cache.setQueryData(brokerAccountsKey, { data: [] });
    },
  };
};
