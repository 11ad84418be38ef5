import { useTheme } from '@mui/material/styles';
import { useQueryClient } from '@tanstack/react-query';
import { getBrokerWisePositions } from '../execution/page';
import {
  type BrokerAccount,
  backupMtmHistoryKey,
  brokerAccountsKey,
  mtmHistoryKey,
  setting,
  type UserSettings,
  utcDay,
} from '../model';
import { useInstrumentStoreContext } from '../model/page';
import { useInstrumentExpiry } from '../rulescreens/page';
import { useUserSettings } from '../shell/account/page';
import { ipcBridge } from '../shell/bridge/page';
import type { MtmChartWindowData } from '../shell/records';

/** The accounts as the user has sorted them, those that he has not sorted behind the others. */
export const inUserOrder = (
  accounts: readonly BrokerAccount[],
  settings: UserSettings | null | undefined,
): BrokerAccount[] => {
  try {
    const order: number[] = JSON.parse(settings?.broker_sorting || '[]').map(Number);
    const place = ({ id }: BrokerAccount) => (order.includes(id) ? order.indexOf(id) : order.length);
    return accounts.toSorted((one, other) => place(one) - place(other));
  } catch {
    return [...accounts];
  }
};

/** Opens the windows beside the main one, each with the data that it starts from. */
export const useSatelliteWindows = () => {
  const cache = useQueryClient();
  const { mode: theme } = useTheme().palette;
  const { primaryBroker } = useInstrumentStoreContext();
  const { data: indexContractExpirations } = useInstrumentExpiry();
  const { data: settings } = useUserSettings();

  const openPositionWindow = () => {
    const accounts = cache.getQueryData(brokerAccountsKey)?.data ?? [];
    ipcBridge()?.send('open-position-window', {
      theme,
      brokerData: getBrokerWisePositions(inUserOrder(accounts, settings), cache),
      indexContractExpirations,
      alwaysOnTop: !setting(settings, 'isPositionWindowBelow'),
    });
  };
  const openMtmHistoryWindow = () => {
    const today = utcDay();
    const start: MtmChartWindowData = {
      theme,
      primaryBroker,
      brokerData: cache.getQueryData(brokerAccountsKey),
      data: cache.getQueryData(mtmHistoryKey(today, primaryBroker.id)),
      backupData: cache.getQueryData(backupMtmHistoryKey(today, primaryBroker.id)),
    };
    ipcBridge()?.send('open-mtmhistory-window', start);
  };
  return { openPositionWindow, openMtmHistoryWindow };
};
