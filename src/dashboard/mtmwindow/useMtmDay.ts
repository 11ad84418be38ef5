import { useEffect, useMemo } from 'react';
import type { MtmPoint } from '../../model';
import { useWhenChanged } from '../../model/page';
import { MtmDay } from './MtmDay';

interface ListsInMemory {
  /** The points that are not stored yet. */
  data?: MtmPoint[];
  /** The points that were stored last: another list means that there was a flush. */
  backupData?: MtmPoint[];
}

/** The lists are those of this account. What is still read for a former one goes into that one's day. */
export const useMtmDay = (day: string, accountId: string, { data, backupData }: ListsInMemory): MtmDay => {
  const history = useMemo(() => new MtmDay(day, accountId), [day, accountId]);
  useWhenChanged([history, backupData], () => void history.readStored());
  useEffect(() => history.take([...(backupData ?? []), ...(data ?? [])]), [history, backupData, data]);
  return history;
};
