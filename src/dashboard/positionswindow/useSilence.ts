import { closeSnackbar, enqueueSnackbar } from 'notistack';
import { useEffect, useState } from 'react';

/** A reload of the main page takes some seconds, and more where a broker is slow to answer its login. */
const SILENT_AFTER_MS = 10_000;
const NOTICE = 'main page is silent';

const SILENT =
  'The main window sends nothing: these figures stand still, no stop loss acts, and no exit begins. Look there, and at your broker';

/**
 * Says so when the main page does not feed this window any more, which may cover what that page has to say. Answers what to
 * call whenever it does.
 */
export const useSilence = (): (() => void) => {
  const [watch] = useState(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isSilent = false;
    const tell = () => {
      isSilent = true;
      enqueueSnackbar(SILENT, { key: NOTICE, variant: 'error', persist: true, fromIpc: true });
    };
    const stop = () => clearTimeout(timer);
    const heard = () => {
      stop();
      timer = setTimeout(tell, SILENT_AFTER_MS);
      if (isSilent) closeSnackbar(NOTICE);
      isSilent = false;
    };
    return { heard, stop };
  });
  useEffect(() => {
    watch.heard();
    return watch.stop;
  }, [watch]);
  return watch.heard;
};
