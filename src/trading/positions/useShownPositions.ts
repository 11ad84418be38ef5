import { useMemo } from 'react';
import { passesFilters } from '../../execution/page';
import { useOrderStoreContext, usePositionStories } from '../../model/page';

/** An account's positions, open and closed, without what the user has filtered out. */
export const useShownPositions = (accountId: number) => {
  const { data: story } = usePositionStories(accountId);
  const { instrumentFilters, expiryFilters } = useOrderStoreContext();
  return useMemo(
    () => (story?.data ?? []).filter((row) => passesFilters(row, { instrumentFilters, expiryFilters })),
    [story, instrumentFilters, expiryFilters],
  );
};
