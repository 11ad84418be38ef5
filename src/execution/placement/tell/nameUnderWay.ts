import type { QueryClient } from '@tanstack/react-query';
import { accountLabel, brokerAccountsKey, setting, userSettingsKey } from '../../../model';
import { owedExits } from '../owed/owedExits';
import { optionsOnTheirWay } from '../underway/ordersOnTheirWay';

/** What orders are about to trade, and exits still owe: "HEAD, SON: NIFTY 11AUG2026 CE 24500"; empty when nothing is. */
export const nameUnderWay = (cache: QueryClient): string => {
  if (setting(cache.getQueryData(userSettingsKey), 'isPaperMode')) return '';
  const debts = [...owedExits(cache).values()].flatMap((exit) => [...exit.debts]);
  const accounts = new Map<string, string[]>();
  for (const account of cache.getQueryData(brokerAccountsKey)?.data ?? []) {
    const owed = debts.filter(({ accountId }) => accountId === account.id);
    const options = [...optionsOnTheirWay(cache, account.id), ...owed.map((debt) => debt.tradingSymbol)];
    const list = [...new Set(options)].sort().join(', ');
    if (list) accounts.set(list, [...(accounts.get(list) ?? []), accountLabel(account)]);
  }
  return [...accounts].map(([list, names]) => `${names.join(', ')}: ${list}`).join('; ');
};
