import type { QueryClient } from '@tanstack/react-query';
import { accountLabel, brokerAccountsKey, setting, userSettingsKey } from '../../model';
import { optionsOnTheirWay } from './ordersOnTheirWay';
import { owedExits } from './owedExits';

/** What orders are about to trade, and exits still owe: "SON: NIFTY 11AUG2026 CE 24500"; empty when nothing is. */
export const nameUnderWay = (cache: QueryClient): string => {
  if (setting(cache.getQueryData(userSettingsKey), 'isPaperMode')) return '';
  const debts = [...owedExits(cache).values()].flatMap((exit) => [...exit.debts]);
  const accounts = cache.getQueryData(brokerAccountsKey)?.data ?? [];
  return accounts
    .flatMap((account) => {
      const owed = debts.filter(({ accountId }) => accountId === account.id);
      const options = new Set([
        ...optionsOnTheirWay(cache, account.id),
        ...owed.map(({ tradingSymbol }) => tradingSymbol),
      ]);
      return options.size > 0 ? `${accountLabel(account)}: ${[...options].join(', ')}` : [];
    })
    .join('; ');
};
