import ArrowDropDown from '@mui/icons-material/ArrowDropDown';
import ArrowDropUp from '@mui/icons-material/ArrowDropUp';
import Box from '@mui/material/Box';
import { feedVixId } from '../../marketdata';
import { useContractQuote, useVixOhlc } from '../../marketdata/page';
import { useInstrumentStoreContext } from '../../model/page';
import { gainColour } from '../../rules/page';

/** India VIX with its change since yesterday. */
export const VixTicker = () => {
  const { primaryBroker } = useInstrumentStoreContext();
  const { data: price = 0 } = useContractQuote(feedVixId(primaryBroker.brokerName));
  const close = Number(useVixOhlc().data?.data?.priceprevclose) || 0;
  const change = price && close ? price - close : 0;
  const Arrow = change > 0 ? ArrowDropUp : ArrowDropDown;
  return (
    <Box component="span" sx={{ display: 'inline-flex', alignItems: 'center', whiteSpace: 'nowrap' }}>
      VIX:&nbsp;<b>{price.toFixed(2)}</b>
      <Box
        component="span"
        sx={{
          display: 'inline-flex',
          alignItems: 'center',
          color: change === 0 ? 'text.secondary' : gainColour(change),
        }}
      >
        {change !== 0 && <Arrow titleAccess={change > 0 ? 'Up' : 'Down'} />}
        {price && close ? `\u00a0(${((Math.abs(change) / close) * 100).toFixed(2)}%)` : null}
      </Box>
    </Box>
  );
};
