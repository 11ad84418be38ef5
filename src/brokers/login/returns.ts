import { kambalaAddress, maskRepeated } from '../../gateway';
import { type StoredKey, storedAccessToken } from '../../model';
import { getStoredValue, removeLocalStorageData, setLocalStorageData } from '../../model/page';
import type {
  AccountDraft,
  KambalaPendingLogin,
  PendingLogin,
  SaveAccount,
  SaveReply,
  UpstoxLoginState,
} from '../records';
import { NO_TOKEN, savedAccountsIn, UNKNOWN_FAILURE } from '../replies';
import { storedKambalaLogin, storedPendingLogin } from '../storedKeys';
import { checksum, type WebLogin } from './webLogins';

type Pending = PendingLogin | KambalaPendingLogin;

/**
 * Finishes the login that waits in the store, and answers the user's token. Anyone can make up an address of a return
 * page, so the code is all that is taken from it.
 */
const finish = async <Waiting extends Pending>(
  stored: StoredKey<Waiting>,
  isMeant: (pending: Waiting) => boolean,
  openSession: (pending: Waiting) => Promise<SaveReply>,
): Promise<string> => {
  const pending = getStoredValue(stored);
  if (!pending?.access_token || !pending.api_secret || !isMeant(pending)) throw new Error(UNKNOWN_FAILURE);
  setLocalStorageData(storedAccessToken, pending.access_token);
  try {
    savedAccountsIn(await openSession(pending), NO_TOKEN);
    return pending.access_token;
  } finally {
    removeLocalStorageData(stored);
  }
};

const accountOf = (pending: Pending): AccountDraft => {
  const {
    id,
    tag,
    multiplier,
    interactiveUserId,
    api_secret,
    host,
    port = '',
    username = '',
    password = '',
  } = pending;
  return {
    id,
    tag,
    multiplier,
    interactiveUserId,
    InteractiveSecretKey: api_secret,
    ...(host && { proxyConfig: { host, port, username, password } }),
  };
};

const readState = (text: string | null): Partial<UpstoxLoginState> => {
  try {
    return Object(JSON.parse(text ?? ''));
  } catch {
    return {};
  }
};

/** Finishes a login at Upstox or Zerodha, which bring back as `state` whose login it was. */
export const finishWithState = (
  server: 'Upstox' | 'Zerodha',
  code: string,
  state: string | null,
  loginOf: (account: AccountDraft) => WebLogin,
): Promise<string> => {
  const named = readState(state);
  return finish(
    storedPendingLogin,
    ({ brokerServer, api_key, interactiveUserId, id }) =>
      brokerServer === server &&
      Boolean(api_key) &&
      named.interactiveUserId === interactiveUserId &&
      named.id === id,
    (pending) => loginOf({ ...accountOf(pending), InteractiveApiKey: pending.api_key }).openSession(code),
  );
};

export const finishKambala = (code: string, saveAccount: SaveAccount): Promise<string> =>
  finish(
    storedKambalaLogin,
    ({ interactiveUserId }) => Boolean(interactiveUserId),
    async (pending) =>
      saveAccount({
        ...accountOf(pending),
        brokerServer: 'Kambala',
        InteractiveApiKey: pending.interactiveUserId,
        marketUserId: pending.interactiveUserId,
        InteractiveUrl: pending.InteractiveUrl,
        MarketUrl: pending.MarketUrl,
        password: pending.accountPassword,
        totp_secret: pending.totp_secret,
        token: await openKambalaSession(pending, code),
      }),
  );

/** Answers the session as the broker has sent it, because the account service takes it like that. */
const openKambalaSession = async (pending: KambalaPendingLogin, code: string) => {
  const proof = { code, checksum: checksum(pending.interactiveUserId, pending.api_secret, code) };
  const response = await fetch(`${kambalaAddress(pending)}/GenAcsTok`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/x-www-form-urlencoded', Accept: 'application/json' },
    body: `jData=${JSON.stringify(proof)}`,
    signal: AbortSignal.timeout(30_000),
    redirect: 'error',
  });
  const reply = await response.json().catch(() => undefined);
  if (reply?.stat !== 'Ok') throw new Error(maskRepeated(reply?.emsg, proof) || NO_TOKEN);
  return reply;
};
