import { closeSnackbar, type SnackbarKey } from 'notistack';
import { useLayoutEffect, useState } from 'react';

interface Raised {
  id: SnackbarKey;
  account: string;
  tell: (accounts: string[]) => void;
}

/** Notices that wait or show, by their words. The first of the same words shows, and names the accounts of all. */
const alike = new Map<string, Raised[]>();

/** A notice that fades names nobody any more: the next one of the same words shows itself. */
export const endSharing = (words: string): void => void alike.delete(words);

/** The accounts that a notice names; none where another one names its account. */
export const useAccounts = (id: SnackbarKey, words: string, account: string | undefined): string[] => {
  const [accounts, setAccounts] = useState(account ? [account] : []);
  useLayoutEffect(() => {
    if (!account) return;
    const raised = { id, account, tell: setAccounts };
    const group = alike.get(words) ?? [];
    alike.set(words, group);
    group.push(raised);
    if (group[0] !== raised) setAccounts([]);
    group[0]!.tell([...new Set(group.map((each) => each.account))]);
    return () => {
      if (group[0] !== raised) return void group.splice(group.indexOf(raised), 1);
      if (alike.get(words) === group) alike.delete(words);
      for (const other of group.slice(1)) closeSnackbar(other.id);
    };
  }, [id, words, account]);
  return accounts;
};
