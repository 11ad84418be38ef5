import { enqueueSnackbar } from 'notistack';
import { useBrokerCredential } from '../../../execution/page';
import type { BrokerAccount } from '../../../model';
import { usePush } from '../../../ui/page';

/** Exits the account that the positions window names by its id. */
export const useAskedExit = (exit: (account: BrokerAccount) => void): void => {
  const { data: accounts, refetch } = useBrokerCredential();
  usePush('execute-exit', async (accountId) => {
    const isAsked = ({ id }: BrokerAccount) => id === accountId;
    // Right after a reload the accounts are still on their way.
    const account = accounts?.data.find(isAsked) ?? (await refetch()).data?.data.find(isAsked);
    if (account) exit(account);
    else enqueueSnackbar('Exit All: the account could not be found', { variant: 'error' });
  });
};
