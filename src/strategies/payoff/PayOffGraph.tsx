import Box from '@mui/material/Box';
import FormControlLabel from '@mui/material/FormControlLabel';
import Radio from '@mui/material/Radio';
import RadioGroup from '@mui/material/RadioGroup';
import { useMemo, useState } from 'react';
import { useMultiBrokerInstrumentQuote } from '../../marketdata/page';
import { ExpiringInstrumentOptions } from '../../model';
import { useInstrumentStoreContext, usePositionStories } from '../../model/page';
import { payoffLegs } from '../../rules/page';
import { ChildWindow } from '../../ui/page';
import { caculateLossAndProfit } from './caculateLossAndProfit';
import { PayoffView } from './PayoffView';

const PositionsPayoff = () => {
  const { primaryBroker, thirdPartyBroker, instrumentName } = useInstrumentStoreContext();
  const { data: story } = usePositionStories(primaryBroker.id);
  const legs = useMemo(() => payoffLegs(story?.data ?? []), [story]);
  const [underlying, setUnderlying] = useState(legs[0]?.instrumentName ?? instrumentName);
  const { instrumentQuote: spot } = useMultiBrokerInstrumentQuote(thirdPartyBroker, underlying);
  const result = useMemo(
    () => caculateLossAndProfit(legs.filter((leg) => leg.instrumentName === underlying)),
    [legs, underlying],
  );
  const held = ExpiringInstrumentOptions.filter((name) => legs.some((leg) => leg.instrumentName === name));

  return (
    <Box sx={{ boxSizing: 'border-box', height: '100vh', p: 2 }}>
      <PayoffView result={result} spot={spot} chartSpot={spot}>
        {held.length > 1 && (
          <RadioGroup
            row
            aria-label="Underlying"
            value={underlying}
            onChange={(_, name) => setUnderlying(name)}
            sx={{ columnGap: 1.5 }}
          >
            {held.map((name) => (
              <FormControlLabel
                key={name}
                value={name}
                label={name}
                control={<Radio size="small" sx={{ p: 0 }} />}
              />
            ))}
          </RadioGroup>
        )}
      </PayoffView>
    </Box>
  );
};

/** The payoff of the primary account's open positions, in a window that the page opens in a plain browser. */
export const PayOffGraph = ({ open, setOpen }: { open: boolean; setOpen: (isOpen: boolean) => void }) =>
  open && (
    <ChildWindow title="PayOff Graph" width={600} height={640} onClose={() => setOpen(false)}>
      <PositionsPayoff />
    </ChildWindow>
  );
