import ButtonBase from '@mui/material/ButtonBase';
import GlobalStyles from '@mui/material/GlobalStyles';
import { closeSnackbar, type SnackbarKey, SnackbarProvider } from 'notistack';
import type { ReactNode } from 'react';
import { endTurn } from './noticeTurns';
import { SnackbarIpcListener } from './SnackbarIpcListener';
import { SyncSnackbarContent } from './SyncSnackbarContent';

const syncSnackbarComponents = {
  default: SyncSnackbarContent,
  success: SyncSnackbarContent,
  error: SyncSnackbarContent,
  warning: SyncSnackbarContent,
  info: SyncSnackbarContent,
};

const renderSnackbarCloseAction = (key: SnackbarKey) => (
  <ButtonBase
    aria-label="Close"
    onClick={() => closeSnackbar(key)}
    sx={{ width: 22, height: 22, border: '1px solid currentColor', borderRadius: 1, fontSize: 12 }}
  >
    ✕
  </ButtonBase>
);

/** A notice that waits for its turn takes no room. */
const waitingNotices = (
  <GlobalStyles styles={{ '.notistack-SnackbarContainer > :has([data-waiting])': { display: 'none' } }} />
);

/**
 * The notice queue of a window, with the notices of the other windows. The library would throw an old notice out for a
 * new one, so it gets neither a limit nor a time. Instead, each notice waits for its turn and closes itself.
 */
export const NoticeProvider = ({ children }: { children: ReactNode }) => (
  <SnackbarProvider
    maxSnack={Number.POSITIVE_INFINITY}
    preventDuplicate
    autoHideDuration={null}
    onClose={(_event, _reason, key) => endTurn(key)}
    action={renderSnackbarCloseAction}
    Components={syncSnackbarComponents}
  >
    {waitingNotices}
    <SnackbarIpcListener />
    {children}
  </SnackbarProvider>
);
