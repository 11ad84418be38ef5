import type { BrokerAccount, TokenData } from '../../model';

interface NewSession {
  token: TokenData;
  /** It and those that it has ended, as records of the account name them. */
  names: Set<string | undefined>;
}

const newSessions = new Map<number, NewSession>();

/** In paper mode the primary has the paper account's id. */
export const ownId = ({ id, masterId = id }: BrokerAccount): number => masterId;

/**
 * An order that waits its turn holds the account as it was, and the account service lists a new session late, or not at
 * all: whatever the record says, the account trades with the session that this page has opened last.
 */
export const withNewSession = (account: BrokerAccount): BrokerAccount => {
  const { token, names } = newSessions.get(ownId(account)) ?? {};
  const isKnown = names?.has(account.token?.interactive_token);
  // On paper the record has the user's own token beside it.
  return isKnown ? { ...account, token: { ...account.token, ...token } } : account;
};

export const noteNewSession = (
  { id, token: former }: Pick<BrokerAccount, 'id' | 'token'>,
  token: TokenData,
): void => {
  // Who is switched off gets none.
  if (!token.interactive_token) return;
  const names = newSessions.get(id)?.names ?? new Set();
  newSessions.set(id, { token, names: names.add(former?.interactive_token).add(token.interactive_token) });
};

export const forgetNewSessions = (): void => newSessions.clear();
