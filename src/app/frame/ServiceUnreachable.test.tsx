// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { cleanup, render } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { ServiceUnreachable } from './ServiceUnreachable';

it('goes on asking where a try fails before it is drawn', async () => {
  vi.useFakeTimers();
  const onRetry = vi.fn(async () => {});
  render(
    <QueryClientProvider client={new QueryClient()}>
      <ServiceUnreachable onRetry={onRetry} onSignInAgain={() => {}} />
    </QueryClientProvider>,
  );
  await vi.advanceTimersByTimeAsync(20_000);
  expect(onRetry).toHaveBeenCalledTimes(4);
  vi.useRealTimers();
  cleanup();
});
