import ButtonBase from '@mui/material/ButtonBase';
import { closeSnackbar, type SnackbarKey, SnackbarProvider } from 'notistack';
import type { ReactNode } from 'react';
import { SnackbarIpcListener } from './SnackbarIpcListener';
import { SyncSnackbarContent } from './SyncSnackbarContent';

export const syncSnackbarComponents = {
  default: SyncSnackbarContent,
  success: SyncSnackbarContent,
  error: SyncSnackbarContent,
  warning: SyncSnackbarContent,
  info: SyncSnackbarContent,
};

export const renderSnackbarCloseAction = (key: SnackbarKey) => (
  <ButtonBase
    aria-label="Close"
    onClick={() => closeSnackbar(key)}
    sx={{ width: 22, height: 22, border: '1px solid currentColor', borderRadius: 1, fontSize: 12 }}
  >
    ✕
  </ButtonBase>
);

/** The notice queue of a window, with the notices of the other windows. */
export const NoticeProvider = ({ children }: { children: ReactNode }) => (
  <SnackbarProvider
    maxSnack={2}
    preventDuplicate
    autoHideDuration={2000}
    action={renderSnackbarCloseAction}
    Components={syncSnackbarComponents}
  >
    <SnackbarIpcListener />
    {children}
  </SnackbarProvider>
);
