import { QueryClientProvider } from '@tanstack/react-query';
import { createRoot } from 'react-dom/client';
import { createQueryCache } from '../../model/page';
import { keepDoubleClicks } from '../../ui/page';
import { PositionWindowApp } from './PositionWindowApp';
import { PositionWindowErrorBoundary } from './PositionWindowErrorBoundary';

/** The window has a cache of its own, for the one save that it makes itself. */
export const positionWindowPage = (): void => {
  keepDoubleClicks();
  createRoot(document.getElementById('root')!).render(
    <PositionWindowErrorBoundary>
      <QueryClientProvider client={createQueryCache()}>
        <PositionWindowApp />
      </QueryClientProvider>
    </PositionWindowErrorBoundary>,
  );
};
