// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { screen } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { logError } from '../../shell/logging/page';
import { ErrorBoundary } from './guards/ErrorBoundary';
import { mountApp } from './mountApp';

vi.mock('../../shell/logging/page', () => ({ logError: vi.fn() }));
vi.mock('./App', () => {
  let attempts = 0;
  const Late = () => {
    attempts += 1;
    if (attempts === 1) throw new Error('not there yet');
    return <p>Dashboard</p>;
  };
  const App = () => (
    <QueryClientProvider client={new QueryClient()}>
      <ErrorBoundary>
        <Late />
      </ErrorBoundary>
    </QueryClientProvider>
  );
  return { App };
});

it('leaves a page uncovered that React has drawn at its second attempt, and logs the first one', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  document.body.innerHTML = '<div id="root"></div>';
  mountApp();
  await screen.findByText('Dashboard');
  await vi.waitFor(() =>
    expect(logError).toHaveBeenCalledExactlyOnceWith(
      'The page was drawn only at the second attempt',
      expect.objectContaining({ failure: 'Error: not there yet' }),
    ),
  );
  expect(screen.queryByRole('alertdialog')).toBeNull();
});
