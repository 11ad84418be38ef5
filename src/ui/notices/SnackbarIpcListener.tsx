import { useSnackbar } from 'notistack';
import { useEffect } from 'react';
import { type ChannelEvent, ipcBridge } from '../../shell/bridge/page';
import type { IpcNotice } from '../../shell/records';

/** Shows the notices that other windows raise. Stands inside the notice queue. */
export const SnackbarIpcListener = () => {
  const { enqueueSnackbar } = useSnackbar();

  useEffect(() => {
    const bridge = ipcBridge();
    if (!bridge) return;
    const show = (_event: ChannelEvent, notice: IpcNotice | string) => {
      if (typeof notice === 'string') enqueueSnackbar(notice, { fromIpc: true });
      else if (notice?.message) enqueueSnackbar(notice.message, { fromIpc: true, ...notice.options });
    };
    bridge.on('enqueue-snackbar', show);
    bridge.on('show-snackbar', show);
    return () => {
      bridge.off('enqueue-snackbar', show);
      bridge.off('show-snackbar', show);
    };
  }, [enqueueSnackbar]);

  return null;
};
