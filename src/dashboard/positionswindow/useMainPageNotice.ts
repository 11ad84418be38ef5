import { closeSnackbar, enqueueSnackbar } from 'notistack';
import { useEffect, useState } from 'react';
import { usePush } from '../../ui/page';

/** Shows the standing notice of the main page, which this window may cover, for as long as it stands there. */
export const useMainPageNotice = (): void => {
  const [text, setText] = useState<string>();
  usePush('receive-in-position-window', (record) => setText(record?.standingNotice));
  useEffect(() => {
    if (!text) return;
    const options = { persist: true, preventDuplicate: false, style: { whiteSpace: 'pre-line' } } as const;
    const key = enqueueSnackbar(`Main window: ${text}`, { variant: 'error', fromIpc: true, ...options });
    return () => closeSnackbar(key);
  }, [text]);
};
