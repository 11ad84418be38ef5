import Typography from '@mui/material/Typography';
import { useEffect, useState } from 'react';
import { useContractIEP } from '../../marketdata/page';
import { twoDigits } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { untilToday } from '../untilToday';

const SHOWN_SECONDS = 600;

const secondsToClosingSession = () => Math.floor(untilToday(15, 20) / 1000);

/** Counts the last ten minutes down to the closing session; from then on shows the equilibrium price. */
export const CasBox = () => {
  const { instrumentName } = useInstrumentStoreContext();
  const { data: price } = useContractIEP(instrumentName);
  const [seconds, setSeconds] = useState(secondsToClosingSession);
  useEffect(() => {
    const timer = setInterval(() => setSeconds(secondsToClosingSession()), 1000);
    return () => clearInterval(timer);
  }, []);

  if (seconds > SHOWN_SECONDS || (seconds <= 0 && !price?.iep)) return null;
  const [label, value] =
    seconds > 0
      ? ['CAS starts in:', `${twoDigits(Math.floor(seconds / 60))}:${twoDigits(seconds % 60)}`]
      : ['IEP:', price?.iep];
  return (
    <Typography variant="body2" noWrap>
      {label} <b>{value}</b>
    </Typography>
  );
};
