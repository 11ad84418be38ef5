import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { failedBrokersKey } from '../../execution';
import { isStopped, useExitMultiplePositions } from '../../execution/page';
import { noteChange, openLedger } from '../../execution/underway';
import { type BrokerAccount, perPage } from '../../model';
import { useCacheEntry } from '../../model/page';
import type { SafeExitWishes } from '../records';
import { keptSafeExits } from '../storedKeys';
import { type ExitPage, SafeExit } from './safeExit';
import { useSaveAccount } from './saveAccount';

/** The safe exits belong to the page, not to the screen that has started them. */
interface Exits {
  page: ExitPage;
  byAccount: Map<number, SafeExit>;
}

const exitsOn = perPage((): Pick<Exits, 'byAccount'> => ({ byAccount: new Map() }));

/** Gives running exits the page of the last drawing, since a change of the trading mode builds its stores anew. */
const exitsOf = (page: ExitPage): Exits => Object.assign(exitsOn(page.cache), { page });

const exitOf = (exits: Exits, account: BrokerAccount): SafeExit => {
  const { byAccount } = exits;
  const end = () => {
    byAccount.delete(account.id);
    noteChange(exits.page.cache);
  };
  const exit = byAccount.get(account.id) ?? new SafeExit(account, () => exits.page, end);
  byAccount.set(account.id, exit);
  noteChange(exits.page.cache);
  return exit;
};

/** Leaves a family account flat and switches its copying off. Every start returns at once. */
export const useSafeExit = () => {
  const cache = useQueryClient();
  const { mutateAsync: placeOrderLegs } = useExitMultiplePositions();
  const page = { cache, placeOrderLegs, saveAccount: useSaveAccount() };
  useEffect(() => void exitsOf(page));
  const { data: failedBrokers } = useCacheEntry(failedBrokersKey, () => []);

  const executeSafeExit = (account: BrokerAccount, wishes: SafeExitWishes = {}): void => {
    if (account.id) exitOf(exitsOf(page), account).start(wishes);
  };
  return {
    executeSafeExit,
    /**
     * Accounts whose safe exit the last page has not ended stay stopped until the user decides. Answers those that
     * cannot be exited any more, because they are the primary now.
     */
    takeOverAll: (accounts: readonly BrokerAccount[]): BrokerAccount[] => {
      const wishesNow = () => [...exitsOf(page).byAccount].map(([id, { wishes }]) => [id, wishes] as const);
      const left = new Map(openLedger(cache, keptSafeExits, wishesNow));
      const cutOff = accounts.filter(({ id }) => left.has(id));
      for (const account of cutOff)
        if (account.role !== 'primary') exitOf(exitsOf(page), account).takeOver(left.get(account.id)!);
      return cutOff.filter(({ role }) => role === 'primary');
    },
    /** For a button: an account that is being exited, or stands in the dialog, is left alone. */
    exitUnlessStopped: (account: BrokerAccount): void => {
      if (!isStopped(cache, account.id)) executeSafeExit(account);
    },
    failedBrokers: failedBrokers ?? [],
    handleManualRetry: (account: BrokerAccount): void => executeSafeExit(account),
    handleManualCancel: (account: BrokerAccount): void => exitOf(exitsOf(page), account).cancel(),
  };
};
