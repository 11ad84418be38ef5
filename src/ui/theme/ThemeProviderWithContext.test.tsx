// @vitest-environment jsdom
import Button from '@mui/material/Button';
import { useTheme } from '@mui/material/styles';
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, fireEvent, render, renderHook, screen } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { userSettingsKey } from '../../model/user/keys';
import type { UserSettings } from '../../model/user/records';
import { ThemeProviderWithContext, useThemeContext } from './ThemeProviderWithContext';

afterEach(cleanup);

const wrapperWith = (settings?: UserSettings) => {
  const cache = new QueryClient();
  cache.setQueryData(userSettingsKey, settings);
  return ({ children }: { children: ReactNode }) => (
    <QueryClientProvider client={cache}>
      <ThemeProviderWithContext>{children}</ThemeProviderWithContext>
    </QueryClientProvider>
  );
};
const start = (settings?: UserSettings) => {
  const wrapper = wrapperWith(settings);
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

it('lets a held key press a button once', () => {
  render(<Button>Place Order</Button>, { wrapper: wrapperWith() });
  const isPressedBy = (key: { repeat: boolean }) =>
    fireEvent.keyDown(screen.getByRole('button'), { key: 'Enter', ...key });
  expect([isPressedBy({ repeat: false }), isPressedBy({ repeat: true })]).toEqual([true, false]);
});

it('complains outside of its provider', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  expect(() => renderHook(useThemeContext)).toThrow(
    'useThemeContext must be used within a ThemeProviderWithContext',
  );
});
