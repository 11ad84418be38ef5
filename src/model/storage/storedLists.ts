import type { DataTag, QueryClient } from '@tanstack/react-query';
import { getStoredValue, setLocalStorageData } from './storage';
import type { StoredKey } from './storedKey';

/** A list in the cache that storage mirrors. Some lists stand there as they are, others in a record under `data`. */
type Listed<Entry> = readonly Entry[] | { data?: readonly Entry[] };
type ListKey<Entry> = DataTag<readonly unknown[], Listed<Entry> | null>;

/** The list in the cache or, until the first screen or engine has put it there, the stored one. */
const listOf = <Entry>(cache: QueryClient, key: ListKey<Entry>, stored: StoredKey<Listed<Entry>>) => {
  const held = cache.getQueryData<Listed<Entry> | null>(key);
  return held === undefined ? getStoredValue(stored) : held;
};

const isWrapper = <Entry>(list: Listed<Entry> | null): list is { data?: readonly Entry[] } =>
  Boolean(list) && !Array.isArray(list);

const entriesOf = <Entry>(list: Listed<Entry> | null): readonly Entry[] =>
  (isWrapper(list) ? list.data : list) ?? [];

export const readList = <Entry>(
  cache: QueryClient,
  key: ListKey<Entry>,
  stored: StoredKey<Listed<Entry>>,
): readonly Entry[] => entriesOf(listOf(cache, key, stored));

interface ListChange<Entry> {
  /** Added to the list when `isMeant` finds no entry. */
  orAppend?: Entry;
  /** The list stands under `data`. Say so where there may be no list yet from which to tell. */
  isWrapped?: boolean;
  /** Leaves storage as it is, for a figure that changes with every price and is not worth keeping. */
  cacheOnly?: boolean;
}

/**
 * Changes the entries that `isMeant` picks, and writes cache and storage in the same step. The list is read at that
 * moment, so an older state is never written back. `change` gives the new entry, or null to delete it. Nothing is
 * written when `isMeant` picks no entry and `orAppend` is not given.
 */
export const changeListEntry = <Entry>(
  cache: QueryClient,
  key: ListKey<Entry>,
  stored: StoredKey<Listed<Entry>>,
  isMeant: (entry: Entry) => boolean,
  change: (entry: Entry) => Entry | null,
  { orAppend, isWrapped, cacheOnly }: ListChange<Entry> = {},
): void => {
  const list = listOf(cache, key, stored);
  const entries = entriesOf(list);
  const changed = entries.some(isMeant)
    ? entries.flatMap((entry) => (isMeant(entry) ? (change(entry) ?? []) : entry))
    : orAppend && [...entries, orAppend];
  if (!changed) return;
  const next = isWrapped || isWrapper(list) ? { data: changed } : changed;
  cache.setQueryData<Listed<Entry> | null>(key, next);
  if (!cacheOnly) setLocalStorageData(stored, next);
};

export const appendListEntry = <Entry>(
  cache: QueryClient,
  key: ListKey<Entry>,
  stored: StoredKey<Listed<Entry>>,
  entry: Entry,
  { isWrapped }: Pick<ListChange<Entry>, 'isWrapped'> = {},
): void =>
  changeListEntry(
    cache,
    key,
    stored,
    () => false,
    () => null,
    { orAppend: entry, isWrapped },
  );
