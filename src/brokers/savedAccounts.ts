import type { QueryClient } from '@tanstack/react-query';
import { type BrokerAccount, brokerAccountsKey } from '../model';

/** An account as the account service keeps it. In paper mode the cached primary looks like the paper account. */
export const asSaved = ({ masterId, isPaperTrade, tempName, ...account }: BrokerAccount): BrokerAccount => {
  if (!isPaperTrade) return account;
  const { access_token, ...session } = account.token ?? {};
  return { ...account, id: masterId ?? account.id, token: Object.keys(session).length > 0 ? session : null };
};

export const savedAccounts = (cache: QueryClient): BrokerAccount[] =>
  (cache.getQueryData(brokerAccountsKey)?.data ?? []).map(asSaved);
