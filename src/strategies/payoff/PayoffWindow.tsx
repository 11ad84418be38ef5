import MenuItem from '@mui/material/MenuItem';
import Select from '@mui/material/Select';
import { useEffect, useRef, useState } from 'react';
import { ExpiringInstrumentOptions } from '../../model';
import type { PayoffWindowData, PayoffWindowLiveData } from '../../shell/records';
import { selectMenuProps, usePush } from '../../ui/page';
import type { PayoffResult } from '../records';
import { caculateLossAndProfit } from './caculateLossAndProfit';
import { PayoffView } from './PayoffView';

/** Pushes come with every tick; the window looks at the latest this often. */
const RECOMPUTE_MS = 5000;

interface PayoffWindowProps extends Omit<PayoffWindowData, 'theme' | 'instrument'> {
  instrumentName: string;
}

/** Shows the payoff of an order's legs as they were handed over, or of the open positions as they are now. */
export const PayoffWindow = ({
  instrumentName,
  instrumentQuotes,
  positions,
  customOrders,
}: PayoffWindowProps) => {
  const [underlying, setUnderlying] = useState(instrumentName || 'NIFTY');
  const [shown, setShown] = useState<{ result: PayoffResult; pushed?: PayoffWindowLiveData }>(() => ({
    result: caculateLossAndProfit([]),
  }));
  const latest = useRef<PayoffWindowLiveData>(undefined);

  usePush('receive-in-window-b', (push) => {
    latest.current = { ...push, positions: customOrders ?? push.positions };
  });

  useEffect(() => {
    const recompute = () => {
      const pushed = latest.current;
      const legs = pushed?.positions ?? customOrders ?? positions ?? [];
      setShown({
        pushed,
        result: caculateLossAndProfit(legs.filter((leg) => leg.instrumentName === underlying)),
      });
    };
    recompute();
    const timer = setInterval(recompute, RECOMPUTE_MS);
    return () => clearInterval(timer);
  }, [underlying, customOrders, positions]);

  const { result, pushed } = shown;
  const startSpot = instrumentQuotes[underlying];
  const pushedSpot = pushed?.instrumentQuotes[underlying];
  return (
    <PayoffView result={result} spot={pushedSpot || startSpot} chartSpot={startSpot || pushedSpot}>
      <Select
        size="small"
        value={underlying}
        onChange={({ target }) => setUnderlying(target.value)}
        MenuProps={selectMenuProps}
        inputProps={{ 'aria-label': 'Underlying' }}
        sx={{ width: 120 }}
      >
        {ExpiringInstrumentOptions.map((name) => (
          <MenuItem
            key={name}
            value={name}
            dense
            disabled={!pushed?.positions.some((leg) => leg.instrumentName === name)}
          >
            {name}
          </MenuItem>
        ))}
      </Select>
    </PayoffView>
  );
};
