import type { QueryClient } from '@tanstack/react-query';
import dayjs from 'dayjs';
import { reconcileIsResetKey } from '../../execution';
import { type BrokerAccount, now, setting, userSettingsKey } from '../../model';
import type { Holding } from '../../orderupdates';
import { fileLogger, ipcBridge } from '../../shell/bridge/page';
import { openRows } from './corrections';
import { tellAbout } from './family';

const SKIPPED = 'Reconciliation Skipped';
const BY_HAND = 'for reconciliation, Please do manual reconciliation';
const DASHES = '-'.repeat(20);

const marker = (words: string): string => `[${DASHES.slice(1)}${words}${DASHES}]`;

/** What the user hears of one account in a pass: in the page and, if he wishes, from the system. */
export const reportsOn = (cache: QueryClient, account: BrokerAccount) => {
  const user = account.interactiveUserId;
  const notifySystem = (title: string, message: string, logLine?: string): void => {
    if (!setting(cache.getQueryData(userSettingsKey), 'systemNotifications')) return;
    if (logLine) fileLogger()?.socketMessage(logLine, 'info');
    ipcBridge()?.send('send-notification', { title, message });
  };
  const withoutPositions = (role: string, rowsName: string): void => {
    const finding = `No open positions found in ${role} broker ${user}`;
    tellAbout(account, 'warning', `${finding} ${BY_HAND}`);
    notifySystem(SKIPPED, `${finding} ${BY_HAND}`, `${marker(finding)} : ${rowsName} []`);
  };
  return {
    emptyPrimary: () => withoutPositions('primary', 'PrimaryOPEN'),
    emptyAccount: () => withoutPositions('Secondary', 'SecondaryOPEN'),
    stopped: () =>
      tellAbout(account, 'warning', `Reconciliation stopped for ${user} as per user exit request.`),
    noOrderBook: () => {
      notifySystem(SKIPPED, `No order book data found for ${user} ${BY_HAND}`);
      tellAbout(account, 'warning', `No order book data found for ${user}. Skipping reconciliation.`);
    },
    pendingOrders: () => {
      const notice = `Pending orders found for ${user}. Skipping reconciliation.`;
      notifySystem(SKIPPED, notice);
      tellAbout(account, 'warning', notice);
    },
    mismatch: (count: number) => {
      notifySystem(`Positions mismatch found for ${user}`, `${count} needs to be concile for ${user}.`);
      tellAbout(account, 'warning', `${count} Positions mismatch found for ${user}.`);
    },
    placed: (count: number, primary: readonly Holding[], held: readonly Holding[]) => {
      const notice = `Placed ${count} reconciliation orders for ${user}.`;
      const time = dayjs(now()).format('YYYY-MM-DD HH:mm:ss.SSS');
      const [ofPrimary, ofAccount] = [primary, held].map((rows) => JSON.stringify(openRows(rows)));
      const line = `${time} ${marker('Reconcile')} : PrimaryOPEN ${ofPrimary}, ${DASHES}SecondaryOPEN${DASHES} : ${ofAccount}`;
      notifySystem('Reconciliation Executed', notice, line);
      tellAbout(account, 'success', notice);
    },
    inLine: () => tellAbout(account, 'success', `All positions are reconciled for ${user}.`),
    failed: (failure: unknown) => {
      cache.setQueryData(reconcileIsResetKey, false);
      console.error(`Failed to reconcile for broker ${account.brokerName || account.id}:`, failure);
      tellAbout(account, 'error', `An error occurred while reconciling for ${account.brokerName}.`);
    },
  };
};
