// @vitest-environment jsdom
import { useTheme } from '@mui/material/styles';
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, renderHook } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { userSettingsKey } from '../../model/user/keys';
import type { UserSettings } from '../../model/user/records';
import { ThemeProviderWithContext, useThemeContext } from './ThemeProviderWithContext';

afterEach(cleanup);

const start = (settings?: UserSettings) => {
  const cache = new QueryClient();
  cache.setQueryData(userSettingsKey, settings);
  const wrapper = ({ children }: { children: ReactNode }) => (
    <QueryClientProvider client={cache}>
      <ThemeProviderWithContext>{children}</ThemeProviderWithContext>
    </QueryClientProvider>
  );
  return renderHook(() => ({ ...useThemeContext(), drawn: useTheme().palette.mode }), { wrapper }).result;
};

it('starts in the mode of the settings, light without them', () => {
  expect(start({ theme_mode: 'dark' }).current).toMatchObject({ themeMode: 'dark', drawn: 'dark' });
  expect(start().current.themeMode).toBe('light');
});

it('changes the theme at once', () => {
  const theme = start();
  act(() => theme.current.toggleTheme());
  expect(theme.current).toMatchObject({ themeMode: 'dark', drawn: 'dark' });
  act(() => theme.current.toggleTheme());
  expect(theme.current.drawn).toBe('light');
  act(() => theme.current.setThemeMode('dark'));
  expect(theme.current.drawn).toBe('dark');
});

it('complains outside of its provider', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  expect(() => renderHook(useThemeContext)).toThrow(
    'useThemeContext must be used within a ThemeProviderWithContext',
  );
});
