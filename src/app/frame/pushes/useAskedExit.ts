import { enqueueSnackbar } from 'notistack';
import { useBrokerCredential } from '../../../execution/page';
import { accountLabel, type BrokerAccount } from '../../../model';
import { usePush } from '../../../ui/page';

/** Exits the account that the positions window names by its id. */
export const useAskedExit = (exit: (account: BrokerAccount) => void): void => {
  const { data: accounts, refetch } = useBrokerCredential();
  usePush('execute-exit', async (accountId) => {
    const isAsked = ({ id }: BrokerAccount) => id === accountId;
    // Right after a reload the accounts are still on their way.
    const account = accounts?.data.find(isAsked) ?? (await refetch()).data?.data.find(isAsked);
    if (!account) {
      enqueueSnackbar('Exit All: the account could not be found', { variant: 'error' });
      return;
    }
    const brokerId = accountLabel(account);
    enqueueSnackbar(`Exit triggered for broker ${brokerId}`, { variant: 'info', brokerId });
    exit(account);
  });
};
