import type { QueryClient } from '@tanstack/react-query';
import type { LoginError } from '../../gateway';
import {
  type BrokerAccount,
  brokerAccountsKey,
  choosePrimaryBroker,
  setting,
  userSettingsKey,
  type XtsMarketSession,
  xtsMarketSessionKey,
} from '../../model';
import { getUserData } from '../../model/page';
import type { AccountChange, AccountListReply } from '../../shell/account';
import { askAccountService } from '../../shell/account/page';
import { askBroker, noteNewSession, withNewSession } from '../../shell/gateway/page';
import { accountSlTargetKey } from '../keys';
import type { BrokerMultiplierUpdate } from '../records';
import { logAccountChanges } from './logAccountChanges';
import { dropOpening } from './sessions';

const authToken = (): string => getUserData().access_token;

const storeLimits = (cache: QueryClient, accounts: readonly BrokerAccount[]): void => {
  for (const { id, sl, target } of accounts) cache.setQueryData(accountSlTargetKey(id), { sl, target });
};

/** The user's accounts from the account service; null, without a request, when nobody is signed in. */
export const loadBrokerAccounts = async (cache: QueryClient): Promise<{ data: BrokerAccount[] } | null> => {
  const token = authToken();
  if (!token) return null;
  const reply = await askAccountService('fetchBrokerCredentials', token);
  const data = reply?.data;
  // If a broken reply passed for an empty list, it would make the user a paper trader.
  if (!Array.isArray(data)) throw new Error('The account service answered without a list of accounts.');
  storeLimits(cache, data);
  return { ...reply, data: data.map(withNewSession) };
};

/** An account's session at its broker, with what names the user there. */
export const marketSessionOf = (account: BrokerAccount): XtsMarketSession => ({
  ...account.token,
  market_url: account.MarketUrl,
  client_code: account.client_code,
  marketUserId: account.marketUserId,
  interactiveUserId: account.interactiveUserId,
  interactiveApiKey: account.InteractiveApiKey,
});

/**
 * Takes over a fresh list of accounts, which must not be empty, and answers its primary account. In paper mode
 * that record, in the cached list too, trades on paper under the id -1.
 */
export const getPrimaryBrokerFromBrokerData = (
  listed: readonly BrokerAccount[],
  cache: QueryClient,
  storeXtsToken = true,
): BrokerAccount => {
  if (listed.length === 0) throw new Error('There is no account to make primary.');
  const brokers = listed.map(withNewSession);
  logAccountChanges(cache, brokers);
  const access_token = authToken();
  const isPaperMode = setting(cache.getQueryData(userSettingsKey), 'isPaperMode');
  const primary = choosePrimaryBroker(brokers, isPaperMode, access_token);
  cache.setQueryData(brokerAccountsKey, {
    data: brokers.map((account) => (account.id === primary.masterId ? primary : account)),
  });
  storeLimits(cache, brokers);

  if (storeXtsToken) {
    cache.setQueryData(xtsMarketSessionKey, { ...marketSessionOf(primary), access_token });
  }
  return primary;
};

/** What a rule, a safe exit or the user can change of an account while its broker is busy with the login. */
const copySettings = [
  'copyTradeStatus',
  'multiplier',
  'nifty_multiplier',
  'sensex_multiplier',
  'copy_to',
  'thirdPartyLowerCopy',
  'rate_limit',
  'sl',
  'target',
] as const;

/** Logs an account in at its broker and saves it. A refused login is answered as it is, and nothing saved. */
export const createBroker = async (
  form: Partial<BrokerAccount>,
  cache: QueryClient,
): Promise<AccountListReply | LoginError> => {
  const listed = () =>
    cache.getQueryData(brokerAccountsKey)?.data.find(({ id, masterId = id }) => masterId === form.id);
  const before = listed();
  const login = await askBroker('fetchInteractiveLogin', form);
  if ('isError' in login) return login;
  if (form.id) {
    dropOpening(form.id);
    noteNewSession({ id: form.id, token: before?.token }, login.token_Data);
  }
  const after = listed() ?? before;
  const changed = copySettings.filter((name) => after?.[name] !== before?.[name]);
  const data = { ...form, ...Object.fromEntries(changed.map((name) => [name, after?.[name]])) };
  return askAccountService('createUserBroker', {
    reqPayload: { data, token_response: login },
    authToken: authToken(),
  });
};

export const createBrokerCredentials = (reqPayload: Partial<BrokerAccount>) =>
  askAccountService('createUserBrokerCredentials', { reqPayload, authToken: authToken() });

export const updateBrokerCredentials = (reqPayload: AccountChange) =>
  askAccountService('updateUserBrokerCredentials', { reqPayload, authToken: authToken() });

export const updateAllBrokerCredentials = (reqPayload: { copyTradeStatus: number }) =>
  askAccountService('updateUserBrokerCredentialsAll', { reqPayload, authToken: authToken() });

export const updateMultipleBrokerCredentials = (
  changes: BrokerMultiplierUpdate[] | { data: BrokerMultiplierUpdate[] },
) =>
  askAccountService('updateMultipleUserBrokerCredentials', {
    reqPayload: Array.isArray(changes) ? { data: changes } : changes,
    authToken: authToken(),
  });

/** Makes the account the primary one. */
export const updateBrokerRole = (id: number) =>
  askAccountService('updateUserBrokerRole', { id, authToken: authToken() });
