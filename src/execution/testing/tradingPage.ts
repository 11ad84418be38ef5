import { QueryClient } from '@tanstack/react-query';
import type { Sandbox, TradingAccount } from '../../../sandbox';
import { registerIpcGroups } from '../../main/requests';
import { quoteKey } from '../../marketdata';
import {
  type BrokerAccount,
  BrokersAlias,
  brokerAccountsKey,
  indexContractExpirationsKey,
  primaryBrokerKey,
  type UserSettings,
  userSettingsKey,
} from '../../model';
import { getInstrumentData } from '../../model/page';
import type { IpcBridge } from '../../shell/bridge/page';
import { FakePlatform } from '../../shell/platform/testing/fakePlatform';

const liveBrokers = Object.values(BrokersAlias).filter((broker) => broker !== 'PaperTrade');

interface Trader {
  account: BrokerAccount;
  /** The same account as the sandbox's exchange keeps it. */
  client: TradingAccount;
}

/** Accounts at all kinds of brokers in turn, or at the given ones. The first is the primary, at XTS. */
export const openTraders = (
  sandbox: Sandbox,
  count: number,
  fieldsOf: (place: number) => Partial<BrokerAccount> = () => ({}),
  brokers = liveBrokers,
): Trader[] =>
  Array.from({ length: count }, (_, place) => {
    const client = sandbox.exchange.open(brokers[place % brokers.length]!);
    const account = { ...sandbox.brokerAccount(client, place + 1), ...fieldsOf(place) };
    if (place === 0) account.role = 'primary';
    return { account, client };
  });

/** Makes this process a page of a main process, whose requests reach the sandbox. */
export const connectMainProcess = (): void => {
  const platform = new FakePlatform();
  const window = platform.openWindow({ page: 'index' });
  registerIpcGroups(platform);
  const invoke = async (...call: Parameters<IpcBridge['invoke']>) => {
    const [channel, ...values] = call;
    try {
      return await platform.invoke(window, channel, ...structuredClone(values));
    } catch (failure) {
      throw new Error(`Error invoking remote method '${channel}': ${failure}`);
    }
  };
  globalThis.ipcBridge = { invoke } as unknown as IpcBridge;
};

/** The cache of a page that trades on these accounts, with a price for every option. */
export const fillCache = async (
  sandbox: Sandbox,
  traders: Trader[],
  settings: UserSettings = {},
): Promise<QueryClient> => {
  const cache = new QueryClient();
  const accounts = traders.map(({ account }) => account);
  cache.setQueryData(userSettingsKey, settings);
  cache.setQueryData(brokerAccountsKey, { data: accounts });
  cache.setQueryData(primaryBrokerKey, accounts[0]);
  cache.setQueryData(indexContractExpirationsKey, (await getInstrumentData()).indexContractExpirations);
  for (const contract of sandbox.market.contracts) {
    cache.setQueryData(quoteKey(contract.ids.xts), sandbox.market.price(contract));
  }
  return cache;
};
