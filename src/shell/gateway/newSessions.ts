import type { BrokerAccount, TokenData } from '../../model';

interface NewSession {
  token: TokenData;
  /** The tokens of this session and of those that it has replaced, by which an older account record is recognised. */
  names: Set<string | undefined>;
}

const newSessions = new Map<number, NewSession>();

/** The account's own id. In paper mode the primary has the paper account's id instead. */
export const ownId = ({ id, masterId = id }: BrokerAccount): number => masterId;

/**
 * The account with the session that this page has opened last. The record may still hold an older one: an order that
 * waits its turn keeps the account as it was, and the account service lists a new session late or not at all.
 */
export const withNewSession = (account: BrokerAccount): BrokerAccount => {
  const { token, names } = newSessions.get(ownId(account)) ?? {};
  const isKnown = names?.has(account.token?.interactive_token);
  // In paper mode `token` also holds the user's own token, which stays.
  return isKnown ? { ...account, token: { ...account.token, ...token } } : account;
};

export const noteNewSession = (
  { id, token: former }: Pick<BrokerAccount, 'id' | 'token'>,
  token: TokenData,
): void => {
  // An account that is switched off gets no session.
  if (!token.interactive_token) return;
  const names = newSessions.get(id)?.names ?? new Set();
  newSessions.set(id, { token, names: names.add(former?.interactive_token).add(token.interactive_token) });
};

export const forgetNewSessions = (): void => newSessions.clear();
