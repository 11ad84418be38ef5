import Typography from '@mui/material/Typography';
import { useInstrumentStoreContext } from '../../model/page';
import { useContractQuote } from '../priceHooks';

/** What the ATM straddle of the selected underlying costs, with its strike: "245.60 (24500)". */
export const AtmStraddleLabel = () => {
  const { atmPrice, strikePriceMapper } = useInstrumentStoreContext();
  const { data: call } = useContractQuote(strikePriceMapper.get(`${atmPrice}CE`) ?? '');
  const { data: put } = useContractQuote(strikePriceMapper.get(`${atmPrice}PE`) ?? '');
  const straddle = call && put ? call + put : 0;
  return (
    <Typography component="span" variant="body2" sx={{ fontWeight: 'bold' }}>
      {`${straddle.toFixed(2)} (${atmPrice})`}
    </Typography>
  );
};
