import { closeSnackbar, enqueueSnackbar } from 'notistack';
import { useEffect } from 'react';
import { useOutdatedMode } from '../../shell/account/page';

/** Tells, for as long as it is so, that the account trades in another mode than this page. Shows nothing itself. */
export const ModeNotice = () => {
  const mode = useOutdatedMode();
  useEffect(() => {
    if (!mode) return;
    const other = mode === 'live' ? 'paper' : 'live';
    const text = `The account has been switched to ${other} trading. This page goes on trading ${mode}; reload it (Ctrl + R) to take that over`;
    const notice = enqueueSnackbar(text, { variant: 'warning', persist: true });
    return () => closeSnackbar(notice);
  }, [mode]);
  return null;
};
