import CssBaseline from '@mui/material/CssBaseline';
import { createTheme, ThemeProvider } from '@mui/material/styles';
import { type ReactNode, useMemo } from 'react';
import type { ThemeMode } from '../../model';
import { getAppTheme } from './appTheme';

/** The theme and the base styles of a window beside the main one. */
export const WindowTheme = ({ mode, children }: { mode: ThemeMode; children: ReactNode }) => {
  const theme = useMemo(() => createTheme(getAppTheme(mode)), [mode]);
  return (
    <ThemeProvider theme={theme}>
      <CssBaseline />
      {children}
    </ThemeProvider>
  );
};
