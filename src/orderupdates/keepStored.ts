import type { StoredKey } from '../model';
import { setLocalStorageData } from '../model/page';
import { logError } from '../shell/logging/page';

/** Lets storage follow a record of the cache. Where storage is full the record holds all the same, for this page. */
export const keepStored = <Value>(entry: StoredKey<Value>, value: Value): void => {
  try {
    setLocalStorageData(entry, value);
  } catch (failure) {
    logError('A rule could not be stored', { entry: entry.name, failure: String(failure) });
  }
};
