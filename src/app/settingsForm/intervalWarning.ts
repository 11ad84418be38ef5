import type { QueryClient } from '@tanstack/react-query';
import { accountLabel, bringsOtherInterval, brokerAccountsKey, primaryOf, setting } from '../../model';
import type { UserSettings } from '../../model/user/records';

/** What the trader has to know before he saves another strike interval; empty when no account copies at other strikes. */
export const intervalWarning = (cache: QueryClient, saved: UserSettings, edited: UserSettings): string => {
  const accounts = cache.getQueryData(brokerAccountsKey)?.data ?? [];
  const primary = primaryOf(accounts);
  const shifted = accounts.filter((account) => account !== primary && Number(account.copy_to));
  if (shifted.length === 0 || !bringsOtherInterval(saved, edited)) return '';
  const names = new Intl.ListFormat('en-GB').format(shifted.map(accountLabel));
  return `The family account shift of ${names} counts in strike intervals. Once the page has reloaded, it leads to other strikes: exits no longer find what is held there, and a reconcile trades it over.`;
};

/** Names the changes that the page does not follow, or not everywhere, until it is loaded anew. */
export const reloadNotices = (saved: UserSettings, edited: UserSettings): string[] => [
  ...(bringsOtherInterval(saved, edited)
    ? ['The new strike interval counts only after a reload of the page']
    : []),
  ...(setting(saved, 'isNetWise') === setting(edited, 'isNetWise')
    ? []
    : ['Reload the page before you trade on: the position filter has changed']),
];
