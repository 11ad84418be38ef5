import Refresh from '@mui/icons-material/Refresh';
import ButtonBase from '@mui/material/ButtonBase';
import CircularProgress from '@mui/material/CircularProgress';
import Tooltip from '@mui/material/Tooltip';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { InstrumentIntervals, setting } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { useUserSettings } from '../../shell/account/page';
import { usePointedAt } from '../../ui/page';
import { CHAIN_ROWS, ChainTable } from './ChainTable';
import type { ChainProps } from './StraddleTable';
import { StrangleRow } from './StrangleRow';
import type { ChainLegs } from './selection';

interface StranglePair extends ChainLegs {
  /** Points between each strike and the ATM strike. */
  interval: number;
}

/** The pairs on screen, and what they were chosen for. */
interface ShownPairs {
  chain: string;
  /** False until the ATM strike is known. Until then the pairs hold distances in place of strikes. */
  isFrozen: boolean;
  pairs: StranglePair[];
}

/** The pairs around the ATM strike. Once that strike is known the pairs stay, wherever it moves. */
export const freezeStrangles = (
  shown: ShownPairs | null,
  { instrumentName, instrumentExpiry, displayRowMultiplier }: ChainProps,
  atmPrice: number,
): ShownPairs => {
  const chain = `${instrumentName} ${instrumentExpiry} ${displayRowMultiplier}`;
  if (shown?.chain === chain && (shown.isFrozen || !atmPrice)) return shown;
  const step = InstrumentIntervals[instrumentName] ?? 0;
  const pairs = Array.from({ length: displayRowMultiplier }, (_, place) => {
    const interval = (place + 1) * step;
    return atmPrice
      ? { interval, ceStrike: atmPrice + interval, peStrike: atmPrice - interval }
      : { interval, ceStrike: interval, peStrike: interval };
  });
  return { chain, isFrozen: Boolean(atmPrice), pairs };
};

const SPINNER_MS = 500;

/**
 * Calls `refresh` every so many seconds or, if `mustWait` holds then, as soon as that ends. Answers the seconds that
 * are left; null while the countdown is switched off.
 */
const useCountdown = (refresh: () => void, mustWait: boolean) => {
  const { data: settings } = useUserSettings();
  const isOn = setting(settings, 'is_auto_refresh_strangle');
  const period = setting(settings, 'auto_refresh_strangle_seconds');
  const [left, setLeft] = useState(period);

  const onSecond = useEffectEvent(() => {
    if (left <= 1 && mustWait) return;
    if (left <= 1) refresh();
    setLeft(left <= 1 ? period : left - 1);
  });
  useEffect(() => {
    setLeft(period);
    if (!isOn) return;
    const timer = setInterval(() => onSecond(), 1000);
    return () => clearInterval(timer);
  }, [isOn, period]);
  return { secondsLeft: isOn ? left : null, restart: () => setLeft(period) };
};

/** The option chain with a call above the ATM strike and the put as far below it in each row. */
export const StrangleTable = (props: ChainProps) => {
  const { atmPrice } = useInstrumentStoreContext();
  const area = useRef<HTMLDivElement>(null);
  const [shown, setShown] = useState<ShownPairs | null>(null);
  const next = freezeStrangles(shown, props, atmPrice);
  if (next !== shown) setShown(next);

  const [isRefreshing, setIsRefreshing] = useState(false);
  const spinner = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(spinner.current), []);
  const refresh = () => {
    setShown(null);
    setIsRefreshing(true);
    clearTimeout(spinner.current);
    spinner.current = setTimeout(() => setIsRefreshing(false), SPINNER_MS);
  };
  // No refresh while the pointer is on a row: a trader who is about to press would trade another strike.
  const { secondsLeft, restart } = useCountdown(refresh, usePointedAt(CHAIN_ROWS));
  const refreshNow = () => {
    refresh();
    restart();
  };

  return (
    <ChainTable
      kind="Strangle"
      rows={next.pairs}
      areaRef={area}
      head={
        <>
          <th className="call">LTP</th>
          <th>Call</th>
          <th>
            <Tooltip title="Refetch Current Strangles" placement="left">
              <ButtonBase onClick={refreshNow} sx={{ font: 'inherit', gap: 0.5, px: 0.5 }}>
                Interval {secondsLeft}
                {isRefreshing ? (
                  <CircularProgress size={12} color="inherit" />
                ) : (
                  <Refresh sx={{ fontSize: 14 }} />
                )}
              </ButtonBase>
            </Tooltip>
          </th>
          <th>Put</th>
          <th className="put">LTP</th>
        </>
      }
    >
      {(selectedCell) =>
        next.pairs.map((pair) => <StrangleRow key={pair.interval} {...pair} selectedCell={selectedCell} />)
      }
    </ChainTable>
  );
};
