import type { DataTag } from '@tanstack/react-query';
import { deployment } from '../deployment';
import { storedAccessToken, storedBrokerColumns, storedBrokerSummary, storedEmail } from '../storedKeys';
import { SecureStorage } from './secureStorage';
import { encipheredEntry, plainEntry, type StoredKey } from './storedKey';

/** Tells this browser from another one. Version numbers are left out, so that an update does not lose the store. */
const browserFingerprint = (): string =>
  [navigator.userAgent.replace(/[\d.]+/g, ''), navigator.hardwareConcurrency, location.hostname].join('|');

let opened: SecureStorage | undefined;

const secureStorage = (): SecureStorage => {
  if (!opened) {
    opened = new SecureStorage(localStorage, browserFingerprint() + deployment().model.storeHashKey);
    const readAnew = () => {
      opened = undefined;
    };
    // Another tab has stored something, and this one may have to go on with its stop losses.
    addEventListener('storage', readAnew, { once: true });
  }
  return opened;
};

const readPlain = (name: string): unknown => {
  try {
    return JSON.parse(localStorage.getItem(name) ?? 'null');
  } catch {
    return null;
  }
};

/** The value as it was stored; null when there is none or it cannot be read. */
export const getStoredValue = <Value>(entry: StoredKey<Value>): Value | null =>
  (entry.store === 'plain' ? readPlain(entry.name) : secureStorage().getItem(entry.name)) as Value | null;

/** A choice of the user: false, 0 and the empty text count as none. */
export const getLocalStorageData = <Value>(entry: StoredKey<Value>): Value | null =>
  getStoredValue(entry) || null;

export const removeLocalStorageData = (entry: StoredKey<unknown>): void => {
  if (entry.store === 'plain') localStorage.removeItem(entry.name);
  else secureStorage().removeItem(entry.name);
};

/** Stores the value. Undefined or null deletes the entry. */
export const setLocalStorageData = <Value>(
  entry: StoredKey<Value>,
  value: Value | null | undefined,
): void => {
  if (value === null || value === undefined) removeLocalStorageData(entry);
  else if (entry.store === 'plain') localStorage.setItem(entry.name, JSON.stringify(value));
  else secureStorage().setItem(entry.name, value);
};

/** The entry of the enciphered store that mirrors a cache entry. */
const mirrorOf = <Value>(key: DataTag<readonly unknown[], Value>) => encipheredEntry<Value>(key.join('_'));

export const getQueryLocalStorageData = <Value>(key: DataTag<readonly unknown[], Value>): Value | null =>
  getStoredValue(mirrorOf(key));

export const setQueryLocalStorageData = <Value>(
  key: DataTag<readonly unknown[], Value>,
  value: Value | null | undefined,
): void => setLocalStorageData(mirrorOf(key), value);

/** The signed-in user's token of the account service; empty when nobody is signed in. */
export const getUserData = (): { access_token: string } => ({
  access_token: getLocalStorageData(storedAccessToken) ?? '',
});

export const getStoredEmail = (): string => getLocalStorageData(storedEmail) ?? '';

/** Compares two e-mail addresses. They are stored as they were typed, so blanks and case do not count. */
export const isSameUser = (one: string, other = ''): boolean =>
  one.trim().toLowerCase() === other.trim().toLowerCase();

/** All entries of the enciphered and the plain store. */
export const storedEntries = (): [entry: StoredKey<unknown>, value: unknown][] =>
  [...secureStorage().keys().map(encipheredEntry), ...Object.keys(localStorage).map(plainEntry)].flatMap(
    (entry) => {
      const value = getStoredValue(entry);
      return value === null ? [] : [[entry, value]];
    },
  );

/** Deletes the entries of both stores whose name contains the text. */
export const removeLocalStorageKeysContaining = (text: string): void => {
  const store = secureStorage();
  for (const key of store.keys()) if (key.includes(text)) store.removeItem(key);
  for (const name of Object.keys(localStorage)) if (name.includes(text)) localStorage.removeItem(name);
};

/** Deletes everything but the layout of the positions window. */
export const clearAllLocalStorageData = (): void => {
  const kept = [storedBrokerColumns, storedBrokerSummary].map(
    ({ name }) => [name, localStorage.getItem(name)] as const,
  );
  secureStorage().clear();
  for (const [name, text] of kept) if (text !== null) localStorage.setItem(name, text);
};
