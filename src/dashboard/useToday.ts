import { useEffect, useState } from 'react';
import { utcDay } from '../model';

/** The UTC day, which changes at 05:30 in India. */
export const useToday = (): string => {
  const [today, setToday] = useState(utcDay);
  useEffect(() => {
    const timer = setInterval(() => setToday(utcDay()), 1000);
    return () => clearInterval(timer);
  }, []);
  return today;
};
