import Box from '@mui/material/Box';
import { useEffect, useRef } from 'react';
import { now } from '../../../model';

const format = new Intl.DateTimeFormat('en-US', { hour: 'numeric', minute: '2-digit', second: '2-digit' });

/** 9:05:07 PM */
const formatClock = (time: number): string => format.format(time).replace('\u202f', ' ');

/** The local time. Each second is written straight into the element, so that nothing else is drawn again. */
export const Clock = () => {
  const element = useRef<HTMLTimeElement>(null);
  useEffect(() => {
    const show = () => {
      if (element.current) element.current.textContent = formatClock(now());
    };
    let everySecond: ReturnType<typeof setInterval> | undefined;
    const firstFullSecond = setTimeout(
      () => {
        show();
        everySecond = setInterval(show, 1000);
      },
      1000 - (now() % 1000),
    );
    show();
    return () => {
      clearTimeout(firstFullSecond);
      clearInterval(everySecond);
    };
  }, []);
  return (
    <Box
      ref={element}
      component="time"
      sx={{
        display: { xs: 'none', sm: 'block' },
        minWidth: '11ch',
        typography: 'body2',
        color: 'text.secondary',
        whiteSpace: 'nowrap',
      }}
    />
  );
};
