import { type QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { useReducer, useState } from 'react';
import { atmValuesKey } from '../../marketdata';
import { indexMetricsHistoryKey, utcDay } from '../../model';
import { createQueryCache, useWhenChanged } from '../../model/page';
import { ipcBridge } from '../../shell/bridge/page';
import type { SpotWindowData, SpotWindowLiveData } from '../../shell/records';
import { usePush, WindowTheme } from '../../ui/page';
import { indexQuotesKey } from '../keys';
import { SpotWindowBody } from './SpotWindowBody';
import { CHART_SYMBOLS, changeWindow, stateOfAddress } from './windowState';

/** Puts prices into the cache, so that only what shows them is drawn anew. Missing prices stay as they are. */
const keepPrices = (
  cache: QueryClient,
  { instrumentQuotes, atmValues, indexMetrics }: Partial<SpotWindowLiveData>,
) => {
  if (instrumentQuotes) cache.setQueryData(indexQuotesKey, instrumentQuotes);
  if (atmValues) cache.setQueryData(atmValuesKey, atmValues);
  for (const symbol of CHART_SYMBOLS) {
    const samples = indexMetrics?.[symbol];
    if (samples) cache.setQueryData(indexMetricsHistoryKey(utcDay(), symbol), samples);
  }
};

/** The window with the spots and the straddle charts. */
export const SpotWindowApp = () => {
  const [cache] = useState(createQueryCache);
  const [state, change] = useReducer(changeWindow, location.search, stateOfAddress);

  const start = (data: SpotWindowData | null) => {
    if (!data) return;
    keepPrices(cache, data);
    change({ start: data });
  };
  usePush('spotWindow_theme', start);
  usePush('receive-in-spot-window', (data) => keepPrices(cache, data));
  useWhenChanged([], () => {
    // Without an answer the start data still come, as a push in reply to the second message.
    ipcBridge()
      ?.invoke('get-spot-window-data')
      .then(start, () => {});
    ipcBridge()?.send('spot-window-ready');
  });

  return (
    <QueryClientProvider client={cache}>
      <WindowTheme mode={state.theme}>
        <SpotWindowBody state={state} onChange={change} />
      </WindowTheme>
    </QueryClientProvider>
  );
};
