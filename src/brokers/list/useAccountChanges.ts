import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import type { BrokerMultiplierUpdate } from '../../execution';
import {
  dropOpening,
  loadBrokerAccounts,
  markBrokerEnableTriggered,
  useRefreshPrimaryBroker,
  useUpdateBroker,
  useUpdateBrokerAll,
  useUpdateBrokerRole,
  useUpdateMultipleBroker,
} from '../../execution/page';
import { type BrokerAccount, primaryBrokerKey, primaryOf, takesPart } from '../../model';
import { clearPrimaryAccountRules, nameArmed, useStopOrderRelease } from '../../rules/page';
import type { AccountChange } from '../../shell/account';
import { useBrokerDelete } from '../../shell/account/page';
import { tellAfterReload } from '../../ui/page';
import type { Watched } from '../form/useFailureWatch';
import { listIn, reasonOf, savedAccountsIn } from '../replies';
import { notifyOperationFailed } from './useAccountList';

/** The accounts that are switched on and copy the primary. */
export const familyIn = (accounts: readonly BrokerAccount[]): BrokerAccount[] => {
  const primary = primaryOf(accounts);
  return accounts.filter((account) => account !== primary && takesPart(account));
};

/** What the list changes at the account service, and what the page does with each answer. */
export const useAccountChanges = (watched: Watched) => {
  const cache = useQueryClient();
  const refreshPrimaryBroker = useRefreshPrimaryBroker();
  const { mutateAsync: updateOne } = useUpdateBroker();
  const { mutateAsync: updateAll } = useUpdateBrokerAll();
  const { mutateAsync: updateSeveral } = useUpdateMultipleBroker();
  const { mutateAsync: updateRole } = useUpdateBrokerRole();
  const { mutateAsync: deleteOne } = useBrokerDelete();
  const stopOrders = useStopOrderRelease();

  const isTradedOn = ({ id }: BrokerAccount) => cache.getQueryData(primaryBrokerKey)?.masterId === id;
  /** Reads the accounts again. Answers nothing if that fails, too: a notice has told of the first failure. */
  const readAgain = async () => (await loadBrokerAccounts(cache).catch(() => null))?.data;

  /** Answers whether the change is saved. */
  const change = async (fields: AccountChange): Promise<boolean> => {
    markBrokerEnableTriggered(cache);
    const request = watched(async () => savedAccountsIn(await updateOne(fields)));
    return Boolean(refreshPrimaryBroker(await request(fields).catch(() => undefined)));
  };

  const enableAll = async (): Promise<void> => {
    markBrokerEnableTriggered(cache);
    try {
      refreshPrimaryBroker(savedAccountsIn(await updateAll({ copyTradeStatus: 1 })));
      // The page logs the accounts in when it starts.
      location.reload();
    } catch {
      notifyOperationFailed();
    }
  };

  /** Goes one by one, as each answer lists all accounts. The primary stays on, or none of its exits would leave. */
  const disableFamily = async (accounts: readonly BrokerAccount[]): Promise<void> => {
    for (const { id } of familyIn(accounts)) await change({ id, copyTradeStatus: 0 });
  };

  const confirmMakePrimaryBroker = async (account: BrokerAccount): Promise<void> => {
    if (!isTradedOn(account) && !(await stopOrders.release())) return;
    markBrokerEnableTriggered(cache);
    const request = watched(async (id: number) => savedAccountsIn(await updateRole(id)));
    // An answer can be lost after the role has moved.
    const accounts = await request(account.id).catch(readAgain);
    if (!accounts || primaryOf(accounts)?.id !== account.id) {
      stopOrders.restore();
      return void refreshPrimaryBroker(accounts);
    }
    if (!isTradedOn(account)) {
      const notice = 'The stop losses were cleared: another account is the primary now.';
      if (nameArmed(cache, ['stopLosses']))
        tellAfterReload(notice, { variant: 'warning', persist: true, key: notice });
      clearPrimaryAccountRules(cache);
    }
    location.reload();
  };

  /** Answers whether the account is gone. */
  const confirmDeleteBroker = async (account: BrokerAccount): Promise<boolean> => {
    markBrokerEnableTriggered(cache);
    // An answer can be lost after the account has gone; the page would go on sending it orders.
    const remaining = listIn(await deleteOne(account.id).catch(() => undefined)) ?? (await readAgain());
    if (!remaining || remaining.some(({ id }) => id === account.id)) {
      notifyOperationFailed();
      return false;
    }
    dropOpening(account.id);
    const wasTradedOn = isTradedOn(account);
    if (wasTradedOn) clearPrimaryAccountRules(cache);
    if (wasTradedOn || !refreshPrimaryBroker(remaining)) location.reload();
    else enqueueSnackbar('Operation Executed Successfully.', { variant: 'success' });
    return true;
  };

  /** When saving fails, the dialog gets the failure as well, and keeps its rows. */
  const saveMultipliers = async (changes: BrokerMultiplierUpdate[]): Promise<void> => {
    const data = changes.map((each) => ({ ...each, id: Number(each.id) }));
    const unsaid = 'Failed to update multipliers';
    try {
      refreshPrimaryBroker(savedAccountsIn(await updateSeveral({ data }), unsaid));
    } catch (failure) {
      enqueueSnackbar(reasonOf(failure) || unsaid, { variant: 'error' });
      throw failure;
    } finally {
      void readAgain().then(refreshPrimaryBroker);
    }
  };

  return {
    isTradedOn,
    change,
    enableAll,
    disableFamily,
    confirmMakePrimaryBroker,
    confirmDeleteBroker,
    saveMultipliers,
  };
};

export type AccountChanges = ReturnType<typeof useAccountChanges>;
