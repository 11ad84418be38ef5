import { type DataTag, hashKey, type QueryClient } from '@tanstack/react-query';

/**
 * Fast access to cache entries whose keys differ in one part, for code that reads and writes hundreds of them with
 * every batch of prices. It keeps the texts by which the cache finds them: making those is by far the slowest step.
 */
export const cacheFamily = <Id, Value>(keyOf: (id: Id) => DataTag<readonly unknown[], Value>) => {
  const hashes = new Map<Id, string>();
  const entryOf = (cache: QueryClient, id: Id) => {
    const hash = hashes.get(id) ?? hashKey(keyOf(id));
    hashes.set(id, hash);
    return cache.getQueryCache().get<Value>(hash);
  };
  return {
    read: (cache: QueryClient, id: Id): Value | undefined => entryOf(cache, id)?.state.data,
    write: (cache: QueryClient, id: Id, value: Value): void => {
      const entry = entryOf(cache, id);
      if (entry) entry.setData(value, { manual: true });
      else cache.setQueryData<Value>(keyOf(id), value as never);
    },
  };
};
