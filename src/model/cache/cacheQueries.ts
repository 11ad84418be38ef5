import { type DataTag, useQuery } from '@tanstack/react-query';
import { positionsStoryKey } from '../keys';
import { noop } from './noop';

/**
 * Follows a cache entry that nothing loads. `initial` gives the entry's first value, such as the stored one where
 * storage mirrors the entry.
 */
export const useCacheEntry = <Value>(key: DataTag<readonly unknown[], Value>, initial?: () => Value) =>
  useQuery<Value, Error, Value, readonly unknown[]>({
    queryKey: key,
    queryFn: noop,
    staleTime: 0,
    ...(initial && { initialData: initial as never }),
  });

/** An account's positions, as its order-update stream writes them; nothing while they are not known yet. */
export const usePositionStories = (accountId: number) => useCacheEntry(positionsStoryKey(accountId));
