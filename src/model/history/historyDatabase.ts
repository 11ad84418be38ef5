import { type DBSchema, deleteDB, type IDBPDatabase, openDB } from 'idb';
import type { ErrorNotification, IndexMetricsSample, MtmPoint } from '../records';

/** Days are UTC days, YYYY-MM-DD. */
interface HistorySchema extends DBSchema {
  'mtm-history': {
    key: [date: string, brokerId: string, timestamp: number];
    value: StoredMtmPoint;
    indexes: { 'by-date-broker': [string, string]; 'by-date': string };
  };
  'index-metrics-history': {
    key: [date: string, symbol: string, timestamp: number];
    value: StoredMetricsSample;
    indexes: { 'by-date-symbol': [string, string]; 'by-date': string };
  };
  'error-notifications': {
    key: number;
    value: Omit<ErrorNotification, 'id'> & { id?: number };
    indexes: { 'by-timestamp': number; 'by-variant': string; 'by-date': string };
  };
}

export interface StoredMtmPoint extends MtmPoint {
  date: string;
  /** The account's id as text. */
  brokerId: string;
}

export interface StoredMetricsSample extends IndexMetricsSample {
  date: string;
  symbol: string;
}

const NAME = 'mtm-db';
const VERSION = 3;

const upgrade = (database: IDBPDatabase<HistorySchema>, storedVersion: number): void => {
  if (storedVersion < 1) {
    const store = database.createObjectStore('mtm-history', { keyPath: ['date', 'brokerId', 'timestamp'] });
    store.createIndex('by-date-broker', ['date', 'brokerId']);
    store.createIndex('by-date', 'date');
  }
  const has = (name: 'index-metrics-history' | 'error-notifications') =>
    database.objectStoreNames.contains(name);
  if (storedVersion < 2 && !has('index-metrics-history')) {
    const store = database.createObjectStore('index-metrics-history', {
      keyPath: ['date', 'symbol', 'timestamp'],
    });
    store.createIndex('by-date-symbol', ['date', 'symbol']);
    store.createIndex('by-date', 'date');
  }
  if (storedVersion < 3 && !has('error-notifications')) {
    const store = database.createObjectStore('error-notifications', { keyPath: 'id', autoIncrement: true });
    store.createIndex('by-timestamp', 'timestamp');
    store.createIndex('by-variant', 'variant');
    store.createIndex('by-date', 'date');
  }
};

let opened: Promise<IDBPDatabase<HistorySchema>> | undefined;

/** Opens the page's one connection to the database. Once opening has failed, every later call fails as well. */
export const openMtmDb = (): Promise<IDBPDatabase<HistorySchema>> => {
  const open = () =>
    openDB<HistorySchema>(NAME, VERSION, {
      upgrade,
      // Another window wants to delete the database, at a login for instance, and waits until this one closes it.
      blocking: () => void closeDatabase(),
    });
  opened ??= open().catch(async (error) => {
    if (error?.name !== 'VersionError') throw error;
    console.warn('DB version downgrade detected; recreating database...');
    await deleteDB(NAME);
    return open();
  });
  return opened;
};

const closeDatabase = async (): Promise<void> => {
  const connection = opened;
  opened = undefined;
  (await connection?.catch(() => undefined))?.close();
};

export const deleteMtmDatabase = async (): Promise<void> => {
  await closeDatabase();
  await deleteDB(NAME);
};
