import type { StoredKey } from '../model';
import { setLocalStorageData } from '../model/page';
import { logError } from '../shell/logging/page';

/** Stores a record that also stands in the cache. If storage is full, the record still holds on this page. */
export const keepStored = <Value>(entry: StoredKey<Value>, value: Value): void => {
  try {
    setLocalStorageData(entry, value);
  } catch (failure) {
    logError('A rule could not be stored', { entry: entry.name, failure: String(failure) });
  }
};
