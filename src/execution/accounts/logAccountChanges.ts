import type { QueryClient } from '@tanstack/react-query';
import { accountLabel, type BrokerAccount, brokerAccountsKey, perPage, takesPart } from '../../model';
import { logInfo } from '../../shell/logging/page';

const MULTIPLIERS = ['multiplier', 'nifty_multiplier', 'sensex_multiplier'] as const;

/** The accounts as they were last looked at. The cached ones may have been read anew since, with the change in them. */
const lastSeen = perPage((): { accounts?: readonly BrokerAccount[] } => ({}));

/** In paper mode the primary has the id of the paper account. */
const savedId = ({ id, masterId = id }: BrokerAccount): number => masterId;

/** Logs each change of an account's copying or multipliers: the calls that save them name only its id. */
export const logAccountChanges = (cache: QueryClient, accounts: readonly BrokerAccount[]): void => {
  const last = lastSeen(cache);
  const before = last.accounts ?? cache.getQueryData(brokerAccountsKey)?.data ?? [];
  last.accounts = accounts;
  for (const account of accounts) {
    const old = before.find((each) => savedId(each) === savedId(account));
    if (!old) continue;
    const label = accountLabel(account);
    const isOn = takesPart(account);
    if (isOn !== takesPart(old)) logInfo(`Copying switched ${isOn ? 'on' : 'off'} for ${label}`);
    const changed = MULTIPLIERS.filter((name) => Number(old[name] ?? 0) !== Number(account[name] ?? 0));
    const figures = changed.map((name) => [name, { from: old[name], to: account[name] }]);
    if (changed.length > 0) logInfo(`Multiplier changed for ${label}`, Object.fromEntries(figures));
  }
};
