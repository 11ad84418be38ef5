import { useTheme } from '@mui/material/styles';
import { useQueryClient } from '@tanstack/react-query';
import { getBrokerWisePositions } from '../execution/page';
import { brokerAccountsKey, inUserOrder, setting } from '../model';
import { useInstrumentStoreContext } from '../model/page';
import { mtmWindowData } from '../rules/page';
import { useInstrumentExpiry } from '../rulescreens/page';
import { useUserSettings } from '../shell/account/page';
import { ipcBridge } from '../shell/bridge/page';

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
  const openMtmHistoryWindow = () =>
    ipcBridge()?.send('open-mtmhistory-window', mtmWindowData(cache, primaryBroker, theme));
  return { openPositionWindow, openMtmHistoryWindow };
};
