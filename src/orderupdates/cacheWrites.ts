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

/** Removes an entry. Whoever shows it is told first: a reader on the screen would go on showing it. */
export const removeEntry = (cache: QueryClient, key: readonly unknown[]): void => {
  const queries = cache.getQueryCache();
  const query = queries.get(hashKey(key));
  if (!query) return;
  query.setState({ data: undefined, status: 'pending' });
  queries.remove(query);
};
