import type { DataTag } from '@tanstack/react-query';

/**
 * Declares a key of the page's query cache together with the type of its value.
 *
 *     export const userSettingsKey = cacheKey<UserSettings | null>()('user', 'settings');
 *     export const positionsStoryKey = (accountId: number) =>
 *       cacheKey<{ data: PositionsStoryRow[] }>()('positionsStory', accountId);
 *
 * Reading and writing the cache through such a key is checked against that type.
 */
export const cacheKey =
  <Value>() =>
  <const Key extends readonly unknown[]>(...key: Key): DataTag<Key, Value> =>
    key as DataTag<Key, Value>;
