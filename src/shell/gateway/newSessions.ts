import type { BrokerAccount, TokenData } from '../../model';

interface NewSession {
  token: TokenData;
  client: string;
  /** The tokens of this session and of those that it has replaced, by which an older account record is recognised. */
  names: Set<string | undefined>;
}

type SessionOwner = Pick<BrokerAccount, 'id'> &
  Partial<Pick<BrokerAccount, 'token' | 'brokerServer' | 'marketUserId' | 'interactiveUserId'>>;

/** Who trades in a session. An edit may log another client in, and the account service may then refuse to save him. */
const clientOf = ({ brokerServer, marketUserId, interactiveUserId }: SessionOwner): string =>
  [brokerServer, marketUserId, interactiveUserId].join();

const newSessions = new Map<number, NewSession>();

/** The account's own id. In paper mode the primary has the paper account's id instead. */
export const ownId = ({ id, masterId = id }: BrokerAccount): number => masterId;

/**
 * The account with the session that this page has opened last. The record may still hold an older one: an order that
 * waits its turn keeps the account as it was, and the account service lists a new session late or not at all.
 */
export const withNewSession = (account: BrokerAccount): BrokerAccount => {
  const { token, client, names } = newSessions.get(ownId(account)) ?? {};
  const isKnown = client === clientOf(account) && names?.has(account.token?.interactive_token);
  // In paper mode `token` also holds the user's own token, which stays.
  return isKnown ? { ...account, token: { ...account.token, ...token } } : account;
};

export const noteNewSession = (owner: SessionOwner, token: TokenData): void => {
  const { id, token: former } = owner;
  // An account that is switched off gets no session.
  if (!token.interactive_token) return;
  const names = newSessions.get(id)?.names ?? new Set();
  newSessions.set(id, {
    token,
    client: clientOf(owner),
    names: names.add(former?.interactive_token).add(token.interactive_token),
  });
};

export const forgetNewSessions = (): void => newSessions.clear();
