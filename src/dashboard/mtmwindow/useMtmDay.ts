import { useEffect, useMemo, useState } from 'react';
import { type MtmPoint, utcDay } from '../../model';
import { useWhenChanged } from '../../model/page';
import { MtmDay } from './MtmDay';

/** The UTC day, which changes at 05:30 in India. */
export const useToday = (): string => {
  const [today, setToday] = useState(utcDay);
  useEffect(() => {
    const timer = setInterval(() => setToday(utcDay()), 1000);
    return () => clearInterval(timer);
  }, []);
  return today;
};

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
