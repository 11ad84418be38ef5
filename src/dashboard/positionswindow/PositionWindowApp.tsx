import { startTransition, useEffect, useReducer } from 'react';
import { followUserIntervals } from '../../model';
import { ipcBridge } from '../../shell/bridge/page';
import type { PositionWindowData } from '../../shell/records';
import { NoticeProvider, NoticesInFooter, usePointedAt, usePush, WindowTheme } from '../../ui/page';
import { BrokerPositionsWindow } from './BrokerPositionsWindow';
import { useMainPageNotice } from './useMainPageNotice';
import { useSilence } from './useSilence';
import { blankWindow, nextWindowState } from './windowState';

/** All that the window shows comes from the main page: a start record, then a live one several times a second. */
const useWindowState = () => {
  const [state, dispatch] = useReducer(nextWindowState, blankWindow);
  const isPointedAt = usePointedAt('tbody tr');
  const take = (is: 'start' | 'live', record: Partial<PositionWindowData> | null) => {
    // Copies are shifted by the user's own strike intervals. Without these, such copies would show as out of line.
    if (record?.userSettings) followUserIntervals(record.userSettings);
    // The record is drawn in slices, between which the window scrolls and takes clicks.
    startTransition(() => dispatch({ is, record, isPointedAt }));
  };
  usePush('positionWindow', (record) => take('start', record));
  usePush('receive-in-position-window', (record) => take('live', record));
  useEffect(() => {
    const bridge = ipcBridge();
    // Without an answer the pushes still bring the data.
    bridge
      ?.invoke('get-position-window-data')
      .then((record) => dispatch({ is: 'start', record, isPointedAt: false }), console.error);
    bridge?.send('position-window-ready');
  }, []);
  return { state, dispatch };
};

export const PositionWindowApp = () => {
  const { state, dispatch } = useWindowState();
  useSilence();
  useMainPageNotice();
  return (
    <WindowTheme mode={state.theme}>
      <NoticeProvider>
        <NoticesInFooter />
        <BrokerPositionsWindow state={state} dispatch={dispatch} />
      </NoticeProvider>
    </WindowTheme>
  );
};
