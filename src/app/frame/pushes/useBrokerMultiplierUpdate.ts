import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import type { BrokerMultiplierUpdate } from '../../../execution';
import {
  markBrokerEnableTriggered,
  useBrokerCredential,
  useRefreshPrimaryBroker,
  useUpdateBroker,
  useUpdateMultipleBroker,
} from '../../../execution/page';
import { brokerAccountsKey } from '../../../model';
import type { PushChannels } from '../../../shell';
import type { AccountListReply } from '../../../shell/account';
import { logInfo } from '../../../shell/logging/page';

const FIELDS = ['multiplier', 'nifty_multiplier', 'sensex_multiplier'] as const;

/** How long the accounts take to connect again with their new multipliers. */
const QUIET_MS = 4000;

/** Null clears a multiplier, an absent one stays as it is. */
const changeOf = (update: BrokerMultiplierUpdate): BrokerMultiplierUpdate => {
  const change = { id: update.id };
  for (const field of FIELDS) if (field in update) Object.assign(change, { [field]: update[field] });
  return change;
};

/** Gives the function that saves multipliers which another window changed. It never rejects. */
export const useBrokerMultiplierUpdate = () => {
  const cache = useQueryClient();
  const { mutateAsync: updateOne } = useUpdateBroker();
  const { mutateAsync: updateSeveral } = useUpdateMultipleBroker();
  const { refetch: loadAccounts } = useBrokerCredential();
  const refreshPrimaryBroker = useRefreshPrimaryBroker();

  const takeOver = (reply: AccountListReply) => {
    if (reply?.isError) throw new Error(reply.message);
    refreshPrimaryBroker(reply?.data);
  };

  const saveSeveral = async (items: BrokerMultiplierUpdate[]) => {
    if (items.length === 0) return;
    const reply = await updateSeveral({ data: items });
    takeOver(reply);
    await loadAccounts();
    logInfo('User Action Change Multiple Broker Multipliers', { data: { count: items.length, items } });
  };

  const saveOne = async (update: BrokerMultiplierUpdate) => {
    const present = cache
      .getQueryData(brokerAccountsKey)
      ?.data.find(({ id }) => String(id) === String(update.id));
    const reply = await updateOne(changeOf(update));
    takeOver(reply);
    logInfo('User Action Change Broker Multiplier', {
      data: {
        ...changeOf(update),
        interactiveUserId: present?.interactiveUserId,
        from_multiplier: present?.multiplier,
        from_nifty_multiplier: present?.nifty_multiplier,
        from_sensex_multiplier: present?.sensex_multiplier,
      },
    });
  };

  return async (change: PushChannels['broker-multiplier'][0]): Promise<void> => {
    try {
      if (Array.isArray(change)) await saveSeveral(change);
      else if ('data' in change) await saveSeveral(change.data);
      else if (change.id) await saveOne(change);
    } catch (failure) {
      console.error('error', failure);
      // The window that has sent the multipliers has said "updated" already.
      enqueueSnackbar('Failed to update multipliers', { variant: 'error' });
    } finally {
      markBrokerEnableTriggered(cache, QUIET_MS);
    }
  };
};
