import { closeSnackbar, enqueueSnackbar, type SnackbarKey } from 'notistack';
import { useEffect } from 'react';
import { useOutdatedMode } from '../../shell/account/page';

/** The notice waits, because the trader's own switch reloads the page within moments. */
const TOLD_AFTER_MS = 3000;

/** Shows a notice for as long as the account trades in another mode than this page. */
export const ModeNotice = () => {
  const mode = useOutdatedMode();
  useEffect(() => {
    if (!mode) return;
    const other = mode === 'live' ? 'paper' : 'live';
    const text = `The account has been switched to ${other} trading. This page goes on trading ${mode}; reload it (Ctrl + R) to take that over`;
    let notice: SnackbarKey | undefined;
    const timer = setTimeout(() => {
      notice = enqueueSnackbar(text, { variant: 'warning', persist: true });
    }, TOLD_AFTER_MS);
    return () => {
      clearTimeout(timer);
      if (notice !== undefined) closeSnackbar(notice);
    };
  }, [mode]);
  return null;
};
