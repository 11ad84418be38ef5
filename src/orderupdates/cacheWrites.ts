import { type DataTag, hashKey, type QueryClient } from '@tanstack/react-query';

/** Writes an entry so that no answer which is still on its way takes the place of what is written. */
export const overwrite = <Value>(
  cache: QueryClient,
  key: DataTag<readonly unknown[], Value>,
  value: Value,
): void => {
  void cache.getQueryCache().get(hashKey(key))?.cancel({ revert: true });
  cache.setQueryData<Value>(key, value as never);
};

/**
 * Overwrites an entry with a value that already shares all unchanged parts with it. Otherwise the cache would look for
 * such parts itself, and compare every row of a book field by field when a new one has gone in front.
 */
export const overwriteAsItIs: typeof overwrite = (cache, key, value) => {
  const query = cache.getQueryCache().get(hashKey(key));
  if (query?.state.status !== 'success') return overwrite(cache, key, value);
  void query.cancel({ revert: true });
  query.setState({ data: value, dataUpdatedAt: Date.now() });
};

/** Removes an entry. The screens that show it are told first: otherwise they would go on showing it. */
export const removeEntry = (cache: QueryClient, key: readonly unknown[]): void => {
  const queries = cache.getQueryCache();
  const query = queries.get(hashKey(key));
  if (!query) return;
  query.setState({ data: undefined, status: 'pending' });
  queries.remove(query);
};
