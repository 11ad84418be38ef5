// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, render } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { positionsStoryKey } from '../../model';
import { NoPositions } from './NoPositions';

vi.mock(import('../../model/page'), async (original) => ({
  ...(await original()),
  useInstrumentStoreContext: () => ({ positionBroker: { id: 1 } }) as never,
}));

it('says that there are no positions only once they have been read', async () => {
  const cache = new QueryClient();
  const { container } = render(
    <QueryClientProvider client={cache}>
      <NoPositions />
    </QueryClientProvider>,
  );
  expect(container.textContent).toMatch('not been read');
  act(() => void cache.setQueryData(positionsStoryKey(1), { data: [] }));
  await vi.waitFor(() => expect(container.textContent).toBe('No positions'));
});
