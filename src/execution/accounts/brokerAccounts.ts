import type { QueryClient } from '@tanstack/react-query';
import type { LoginError } from '../../gateway';
import {
  type BrokerAccount,
  brokerAccountsKey,
  choosePrimaryBroker,
  perPage,
  setting,
  userSettingsKey,
  type XtsMarketSession,
  xtsMarketSessionKey,
} from '../../model';
import { getUserData } from '../../model/page';
import { type AccountChange, type AccountListReply, failureSaying } from '../../shell/account';
import { askAccountService } from '../../shell/account/page';
import { askBroker, noteNewSession, ownId, withNewSession } from '../../shell/gateway/page';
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
  const withLaterChanges = keepLaterChanges(cache);
  const reply = await askAccountService('fetchBrokerCredentials', token);
  // If a broken reply passed for an empty list, it would make the user a paper trader.
  if (!Array.isArray(reply?.data))
    throw new Error('The account service answered without a list of accounts.');
  const data = withLaterChanges(reply.data);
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

/** What a rule, a safe exit or the user can change of an account while a request is under way. */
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

/** Gives the accounts as the page lists them at this moment, by their own ids. */
const listedNow = (cache: QueryClient) => {
  const accounts = cache.getQueryData(brokerAccountsKey)?.data;
  return (id?: number): BrokerAccount | undefined => accounts?.find((account) => ownId(account) === id);
};

/** The settings of an account that have changed since, without those that were `asked` for. */
const changedSettings = (before?: BrokerAccount, now = before, asked: object = {}): Partial<BrokerAccount> =>
  Object.fromEntries(
    copySettings
      .filter((name) => now?.[name] !== before?.[name] && !(name in asked))
      .map((name) => [name, now?.[name]]),
  );

/**
 * Called before the account service is asked. Gives the function that lays over the answer what the page has learnt
 * since: answers may overtake each other, and each lists all accounts as they were when it was written.
 */
export const keepLaterChanges = (cache: QueryClient, asked?: AccountChange) => {
  const before = listedNow(cache);
  return (answered: readonly BrokerAccount[]): BrokerAccount[] => {
    const now = listedNow(cache);
    const isDeleted = ({ id }: BrokerAccount) => before(id) && !now(id);
    return answered
      .filter((account) => !isDeleted(account))
      .map((account) => {
        const own = account.id === Number(asked?.id) ? asked : undefined;
        return { ...account, ...changedSettings(before(account.id), now(account.id), own) };
      });
  };
};

/** Logs an account in at its broker and saves it. A refused login is answered as it is, and nothing saved. */
export const createBroker = async (
  form: Partial<BrokerAccount>,
  cache: QueryClient,
): Promise<AccountListReply | LoginError> => {
  const before = listedNow(cache)(form.id);
  const login = await askBroker('fetchInteractiveLogin', form);
  if ('isError' in login) return login;
  if (form.id) {
    dropOpening(form.id);
    noteNewSession({ ...form, id: form.id, token: before?.token }, login.token_Data);
  }
  const data = { ...form, ...changedSettings(before, listedNow(cache)(form.id)) };
  return askAccountService('createUserBroker', {
    reqPayload: { data, token_response: login },
    authToken: authToken(),
  });
};

export const createBrokerCredentials = (reqPayload: Partial<BrokerAccount>) =>
  askAccountService('createUserBrokerCredentials', { reqPayload, authToken: authToken() });

/** The change that the account service was last asked for, by account. */
const lastChanges = perPage(() => new Map<number, AccountChange>());

export const updateBrokerCredentials = async (
  reqPayload: AccountChange,
  cache: QueryClient,
): Promise<AccountListReply> => {
  const id = Number(reqPayload.id);
  lastChanges(cache).set(id, reqPayload);
  const withLaterChanges = keepLaterChanges(cache, reqPayload);
  const reply = await askAccountService('updateUserBrokerCredentials', {
    reqPayload,
    authToken: authToken(),
  });
  if (!reply?.data) return reply;
  // In place of the accounts the service may say why it has not taken the change.
  if (!Array.isArray(reply.data)) {
    const { message = '' } = reply.data as { message?: string };
    throw failureSaying(message);
  }
  if (lastChanges(cache).get(id) === reqPayload) return { ...reply, data: withLaterChanges(reply.data) };
  // The answer to the later change may have come first. Only the service knows which of the two it has kept.
  return (await loadBrokerAccounts(cache)) ?? reply;
};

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
