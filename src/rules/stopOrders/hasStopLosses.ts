import type { QueryClient } from '@tanstack/react-query';
import { isValidValue, positionsStoryKey, primaryBrokerKey } from '../../model';
import { readSlTarget } from '../../orderupdates/page';

/** Whether an open position of the primary has a stop loss, watched by the program or standing at the broker. */
export const hasStopLosses = (cache: QueryClient): boolean => {
  const primary = cache.getQueryData(primaryBrokerKey);
  const story = primary && cache.getQueryData(positionsStoryKey(primary.id))?.data;
  return (story ?? []).some(
    ({ netQuantity, instrumentId }) =>
      netQuantity !== 0 && isValidValue(readSlTarget(cache, 'sl', instrumentId)?.value),
  );
};
