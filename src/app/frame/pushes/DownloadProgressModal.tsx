import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useEffect, useEffectEvent, useState } from 'react';
import { mtmHistoryAccountKey } from '../../../execution';
import { ipcBridge } from '../../../shell/bridge/page';
import { noteSubscriptionLimit } from '../../../shell/gateway/page';
import { logError, logInfo } from '../../../shell/logging/page';
import { usePush } from '../../../ui/page';
import { takeEarlyLink } from './earlyLink';
import { UpdateDialog } from './UpdateDialog';
import { type UpdateProgressView, viewProgress } from './updateProgress';
import { useBrokerMultiplierUpdate } from './useBrokerMultiplierUpdate';
import { useDeepLinkLogin } from './useDeepLinkLogin';

const reload = () => location.reload();

/** Carries out what the main process pushes to the main window, and shows the update that it downloads. */
export const DownloadProgressModal = ({ preloadAPI }: { preloadAPI: () => Promise<void> }) => {
  const cache = useQueryClient();
  const [progress, setProgress] = useState<UpdateProgressView | null>(null);
  const handleBrokerMultiplierUpdate = useBrokerMultiplierUpdate();
  const { handleDeepLink, question } = useDeepLinkLogin(preloadAPI);

  usePush('ErrorLog', ({ level, message, data }) => {
    if (level === 'error') logError(message, data);
    else if (level === 'info') logInfo(message, data);
  });
  usePush('xts-subscription-notify', ({ remainingLimit }) => noteSubscriptionLimit(remainingLimit));
  usePush('refresh-app', reload);
  usePush('refresh-page', reload);
  usePush('mtmhistory-selected-broker', (id) => cache.setQueryData(mtmHistoryAccountKey, Number(id)));
  usePush('broker-multiplier', handleBrokerMultiplierUpdate);
  usePush('download-progress', (news) => setProgress(viewProgress(news)));
  usePush('update-status', (status) => {
    if (!progress || !('error' in status)) return;
    // No restart follows a failed update, and the dialog would keep the trader from the positions for good.
    setProgress(null);
    enqueueSnackbar(`${status.message}: ${status.error}`, { variant: 'error', persist: true });
  });
  usePush('deeplink-url', handleDeepLink);

  const start = useEffectEvent(() => {
    ipcBridge()?.invoke('check-update').then(console.log, console.error);
    const link = takeEarlyLink();
    if (link) void handleDeepLink(link);
  });
  useEffect(() => start(), []);

  return (
    <>
      <UpdateDialog progress={progress} />
      {question}
    </>
  );
};
