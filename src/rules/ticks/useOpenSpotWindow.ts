import { useTheme } from '@mui/material/styles';
import { useQueryClient } from '@tanstack/react-query';
import { atmValuesKey } from '../../marketdata';
import { METRICS_SYMBOLS } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { ipcBridge } from '../../shell/bridge/page';
import { indexQuotesOf } from './satelliteWindows';

const tabs = { table: 0, chart: 1 };

/** Opens the spot window on one of its tabs. Answers whether it could: a plain browser has none. */
export const useOpenSpotWindow = () => {
  const cache = useQueryClient();
  const { palette } = useTheme();
  const { primaryBroker, instrumentName } = useInstrumentStoreContext();
  return (tab: keyof typeof tabs): boolean => {
    const desktop = ipcBridge();
    desktop?.send('open-spot-window', {
      theme: palette.mode,
      atmValues: cache.getQueryData(atmValuesKey) ?? {},
      initialTab: tabs[tab],
      selectedSymbol: METRICS_SYMBOLS.find((symbol) => symbol === instrumentName) ?? 'NIFTY',
      instrumentQuotes: indexQuotesOf(cache, primaryBroker.brokerName),
    });
    return Boolean(desktop);
  };
};
