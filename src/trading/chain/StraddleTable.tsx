import { useEffect, useMemo, useRef, useState } from 'react';
import { generateStrikePriceList, InstrumentIntervals } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { ChainTable } from './ChainTable';
import { StraddleRow } from './StraddleRow';

export interface ChainProps {
  instrumentName: string;
  instrumentExpiry: string;
  /** Strikes on each side of the ATM strike. */
  displayRowMultiplier: number;
}

/** The strikes on screen, and what they were chosen for. */
interface ShownStrikes {
  chain: string;
  atmPrice: number;
  strikes: number[];
}

/**
 * The strikes around the ATM strike. They stay while it moves by less than two intervals: a price between two
 * strikes would move the rows all the time.
 */
export const followAtm = (
  shown: ShownStrikes | null,
  { instrumentName, instrumentExpiry, displayRowMultiplier }: ChainProps,
  atmPrice: number,
): ShownStrikes => {
  const chain = `${instrumentName} ${instrumentExpiry} ${displayRowMultiplier}`;
  const interval = InstrumentIntervals[instrumentName] ?? 1;
  if (shown?.chain === chain && Math.floor(Math.abs(atmPrice - shown.atmPrice) / interval) < 2) return shown;
  return {
    chain,
    atmPrice,
    strikes: generateStrikePriceList(atmPrice, instrumentName, displayRowMultiplier),
  };
};

const bringAtmToMiddle = (area: HTMLElement) => {
  const row = area.querySelector('tr[aria-current]')?.getBoundingClientRect();
  if (!row) return;
  const headHeight = area.querySelector('thead')?.offsetHeight ?? 0;
  const middle = area.getBoundingClientRect().top + (area.clientHeight + headHeight) / 2;
  area.scrollBy({ top: row.top + row.height / 2 - middle, behavior: 'smooth' });
};

/** The option chain with call and put of one strike in each row. */
export const StraddleTable = (props: ChainProps) => {
  const { atmPrice } = useInstrumentStoreContext();
  const area = useRef<HTMLDivElement>(null);
  const [shown, setShown] = useState<ShownStrikes | null>(null);
  const next = followAtm(shown, props, atmPrice);
  if (next !== shown) setShown(next);

  const rows = useMemo(
    () => next.strikes.map((strike) => ({ ceStrike: strike, peStrike: strike })),
    [next.strikes],
  );

  const before = useRef<ShownStrikes>(undefined);
  useEffect(() => {
    const isDrift = before.current?.strikes.includes(next.atmPrice);
    before.current = next;
    // Nothing moves under the pointer of someone who is about to press a button.
    if (area.current && !(isDrift && area.current.matches(':hover'))) bringAtmToMiddle(area.current);
  }, [next]);

  return (
    <ChainTable
      kind="Straddle"
      rows={rows}
      areaRef={area}
      head={
        <>
          <th className="call">Call LTP</th>
          <th>Strike Price</th>
          <th className="put">Put LTP</th>
        </>
      }
    >
      {(selectedCell) =>
        next.strikes.map((strike) => <StraddleRow key={strike} price={strike} selectedCell={selectedCell} />)
      }
    </ChainTable>
  );
};
