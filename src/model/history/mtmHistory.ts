import type { MtmPoint } from '../records';
import { openMtmDb, type StoredMtmPoint } from './historyDatabase';

/** An account's MTM points of one day in the history database. `brokerId` is the account's id as text. */

export const saveMtmHistory = async (
  date: string,
  brokerId: string,
  points: readonly MtmPoint[],
): Promise<void> => {
  if (points.length === 0) return;
  const transaction = (await openMtmDb()).transaction('mtm-history', 'readwrite');
  await Promise.all([
    ...points.map(({ timestamp, mtm }) => transaction.store.put({ date, brokerId, timestamp, mtm })),
    transaction.done,
  ]);
};

/** The points that are newer than `after`, in the order of time. */
export const loadMtmHistory = async (
  date: string,
  brokerId: string,
  after = 0,
): Promise<StoredMtmPoint[]> => {
  const database = await openMtmDb();
  return database.getAll(
    'mtm-history',
    IDBKeyRange.bound([date, brokerId, after], [date, brokerId, Infinity], true),
  );
};
