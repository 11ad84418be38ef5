import Typography from '@mui/material/Typography';
import type { ReactNode } from 'react';
import {
  useContractIEP,
  useInstrumentOhlc,
  useMultiBrokerInstrumentQuote,
  useSyntheticFuturesPrice,
} from '../../marketdata/page';
import { useInstrumentStoreContext } from '../../model/page';
import { gainColour } from './gainColour';

const Figure = ({ label, children }: { label: string; children: ReactNode }) => (
  <Typography component="span" variant="body2" noWrap sx={{ fontVariantNumeric: 'tabular-nums' }}>
    {label} <b>{children}</b>
  </Typography>
);

/** The equilibrium price of the selected underlying; only in the closing session there is one. */
export const IepTicker = () => {
  const { instrumentName } = useInstrumentStoreContext();
  const { data } = useContractIEP(instrumentName);
  return data?.iep ? <Figure label="IEP:">{data.iep}</Figure> : null;
};

export const SyntheticFutureTicker = () => {
  const { data = 0 } = useSyntheticFuturesPrice();
  return <Figure label="Syn. Future:">{data}</Figure>;
};

/** The selected underlying's last price and what it has gained since yesterday. */
export const SpotPriceTicker = () => {
  const { primaryBroker, instrumentName } = useInstrumentStoreContext();
  const { instrumentQuote: price } = useMultiBrokerInstrumentQuote(primaryBroker.brokerName, instrumentName);
  const { data: day } = useInstrumentOhlc();
  const close = Number(day?.data?.priceprevclose);
  return (
    <Typography component="span" variant="body2" noWrap sx={{ fontVariantNumeric: 'tabular-nums' }}>
      <b>{(price ?? 0).toFixed(2)}</b>
      {price && close ? <Change change={price - close} close={close} /> : null}
    </Typography>
  );
};

const Change = ({ change, close }: { change: number; close: number }) => (
  <Typography
    component="span"
    variant="body2"
    sx={{ ml: 0.5, color: change === 0 ? 'text.secondary' : gainColour(change) }}
  >
    {change === 0 ? '' : change.toFixed(2)} ({((Math.abs(change) / close) * 100).toFixed(2)}%)
  </Typography>
);
