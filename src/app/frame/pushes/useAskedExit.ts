import { enqueueSnackbar } from 'notistack';
import type { FailedBrokerEntry } from '../../../execution';
import { useBrokerCredential } from '../../../execution/page';
import { accountLabel, type BrokerAccount } from '../../../model';
import { useWhenChanged } from '../../../model/page';
import { usePush } from '../../../ui/page';

/** Tells of the dialog that asks about an account: the positions window may cover it, but shows the notices. */
const tellUnfinished = (account: BrokerAccount): void => {
  const notice = 'The exit is unfinished: choose "Retry exit" or "Cancel" in the main window';
  enqueueSnackbar(notice, { variant: 'error', brokerId: accountLabel(account) });
};

/** Exits the account that the positions window names by its id, unless the dialog still asks about its last exit. */
export const useAskedExit = (
  exit: (account: BrokerAccount) => void,
  failed: readonly FailedBrokerEntry[],
): void => {
  const { data: accounts, refetch } = useBrokerCredential();
  const asked = failed[0]?.broker;
  useWhenChanged([asked?.id], () => asked && tellUnfinished(asked));
  usePush('execute-exit', async (accountId) => {
    const isAsked = ({ id }: BrokerAccount) => id === accountId;
    // Right after a reload the accounts are still on their way.
    const account = accounts?.data.find(isAsked) ?? (await refetch()).data?.data.find(isAsked);
    if (!account) {
      enqueueSnackbar('Exit All: the account could not be found', { variant: 'error' });
      return;
    }
    if (failed.some(({ broker }) => broker.id === accountId)) return tellUnfinished(account);
    const brokerId = accountLabel(account);
    enqueueSnackbar(`Exit triggered for broker ${brokerId}`, { variant: 'info', brokerId });
    exit(account);
  });
};
