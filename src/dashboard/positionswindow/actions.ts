import { enqueueSnackbar } from 'notistack';
import { useState } from 'react';
import type { BrokerMultiplierUpdate, BrokerWisePositions } from '../../execution';
import { accountLabel, type ShownAccount } from '../../model';
import { ipcBridge } from '../../shell/bridge/page';
import { logInfo } from '../../shell/logging/page';

/* What the user does here is carried out by the main page, whose notices tell how it has gone. */

const LOCK_MS = 5000;
const RELOAD_DELAY_MS = 100;

type Lock = 'reconcile' | number;

/** A reconcile, and the exit of each account, can be asked for once in a few seconds. */
export const useLockedActions = () => {
  const [locks, setLocks] = useState<ReadonlySet<Lock>>(new Set());
  const [actions] = useState(() => {
    const held = new Set<Lock>();
    const once = (lock: Lock, action: () => void): void => {
      if (held.has(lock)) return;
      action();
      setLocks(new Set(held.add(lock)));
      setTimeout(() => {
        held.delete(lock);
        setLocks(new Set(held));
      }, LOCK_MS);
    };
    return {
      requestAutoReconcile: () => once('reconcile', () => ipcBridge()?.send('auto-reconcile-clicked')),
      onExecuteExit: (account: ShownAccount) => {
        const { id } = account;
        // The main page shows a notice when the exit begins, which is later if that page is still loading.
        if (id) once(id, () => ipcBridge()?.send('execute-exit-clicked', id));
      },
    };
  });
  return { locks, ...actions };
};

export const refreshPositionWindow = (): void => {
  logInfo('User Action Refresh Page', {});
  enqueueSnackbar('Refreshing page...', { variant: 'info' });
  ipcBridge()?.send('refresh-page-clicked');
  setTimeout(() => location.reload(), RELOAD_DELAY_MS);
};

export const sendMultipliers = (
  { brokerId: id, brokerDetails }: BrokerWisePositions,
  multipliers: Omit<BrokerMultiplierUpdate, 'id'>,
  done: 'updated' | 'calculated and updated',
): void => {
  const label = accountLabel(brokerDetails);
  ipcBridge()?.send('update-broker-multiplier', { id, ...multipliers });
  enqueueSnackbar(`Multiplier ${done} for broker ${label}`, { variant: 'success', brokerId: label });
};
