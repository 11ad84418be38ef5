import { useMemo } from 'react';
import { passesFilters } from '../../execution/page';
import { useOrderStoreContext, usePositionStories } from '../../model/page';

/** Names what the trader has chosen to see. The name changes with the account and with the filters. */
export const usePositionsView = (accountId: number): string => {
  const { instrumentFilters, expiryFilters } = useOrderStoreContext();
  const filters = Object.entries({ ...instrumentFilters, ...expiryFilters });
  const hidden = filters.flatMap(([name, isShown]) => (isShown ? [] : name));
  return [accountId, ...hidden.sort()].join(' ');
};

/** An account's positions, open and closed, without what the user has filtered out. */
export const useShownPositions = (accountId: number) => {
  const { data: story } = usePositionStories(accountId);
  const { instrumentFilters, expiryFilters } = useOrderStoreContext();
  return useMemo(
    () => (story?.data ?? []).filter((row) => passesFilters(row, { instrumentFilters, expiryFilters })),
    [story, instrumentFilters, expiryFilters],
  );
};
