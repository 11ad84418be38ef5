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

/** The day of the account whose lists these are. Points still being read for a former account go into its own day. */
export const useMtmDay = (day: string, accountId: string, { data, backupData }: ListsInMemory): MtmDay => {
  const history = useMemo(() => new MtmDay(day, accountId), [day, accountId]);
  useWhenChanged([history, backupData], () => void history.readStored());
  useEffect(() => history.take([...(backupData ?? []), ...(data ?? [])]), [history, backupData, data]);
  return history;
};
