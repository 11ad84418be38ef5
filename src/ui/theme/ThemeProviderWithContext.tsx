import { createTheme, ThemeProvider } from '@mui/material/styles';
import { useQueryClient } from '@tanstack/react-query';
import { createContext, type ReactNode, useContext, useMemo, useState } from 'react';
import { setting, type ThemeMode } from '../../model';
import { userSettingsKey } from '../../model/user/keys';
import { getAppTheme } from './appTheme';

interface ThemeModeStore {
  themeMode: ThemeMode;
  toggleTheme: () => void;
  setThemeMode: (mode: ThemeMode) => void;
}

const ThemeModeContext = createContext<ThemeModeStore | null>(null);

/** Starts in the mode of the user's settings; later changes of the settings come in through `setThemeMode`. */
export const ThemeProviderWithContext = ({ children }: { children: ReactNode }) => {
  const cache = useQueryClient();
  const [themeMode, setThemeMode] = useState(() =>
    setting(cache.getQueryData(userSettingsKey), 'theme_mode'),
  );
  const theme = useMemo(() => createTheme(getAppTheme(themeMode)), [themeMode]);
  const store = useMemo(
    () => ({
      themeMode,
      setThemeMode,
      toggleTheme: () => setThemeMode((mode) => (mode === 'dark' ? 'light' : 'dark')),
    }),
    [themeMode],
  );
  return (
    <ThemeModeContext value={store}>
      <ThemeProvider theme={theme}>{children}</ThemeProvider>
    </ThemeModeContext>
  );
};

export const useThemeContext = (): ThemeModeStore => {
  const store = useContext(ThemeModeContext);
  if (!store) throw new Error('useThemeContext must be used within a ThemeProviderWithContext');
  return store;
};
