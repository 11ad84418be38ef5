import { closeSnackbar, enqueueSnackbar } from 'notistack';
import { useEffect, useRef } from 'react';
import { usePush } from '../../ui/page';

/** A reload of the main page takes some seconds, and more where a broker is slow to answer its login. */
const SILENT_AFTER_MS = 10_000;

const NOTICE = 'main page is silent';
const SILENT =
  'The main window sends nothing: these figures stand still, no stop loss acts, and no exit begins. Look there, and at your broker';

const tell = () => enqueueSnackbar(SILENT, { key: NOTICE, variant: 'error', persist: true, fromIpc: true });

/** Shows a notice while the main page no longer feeds this window, which may cover that page's own notices. */
export const useSilence = (): void => {
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  usePush('receive-in-position-window', () => {
    clearTimeout(timer.current);
    timer.current = setTimeout(tell, SILENT_AFTER_MS);
    closeSnackbar(NOTICE);
  });
  useEffect(() => {
    timer.current = setTimeout(tell, SILENT_AFTER_MS);
    return () => clearTimeout(timer.current);
  }, []);
};
