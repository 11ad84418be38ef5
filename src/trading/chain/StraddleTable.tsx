import { useLayoutEffect, useMemo, useRef, useState } from 'react';
import { generateStrikePriceList, InstrumentIntervals } from '../../model';
import { useInstrumentStoreContext, useWhenChanged } from '../../model/page';
import { usePointedAt } from '../../ui/page';
import { CHAIN_ROWS, ChainTable } from './ChainTable';
import { ROW_HEIGHT } from './chainLayout';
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
  /** Some strikes have stayed only because the pointer rests on the chain. */
  hasKept?: boolean;
}

/**
 * The strikes around the ATM strike. They stay while it moves by less than two intervals: a price between two strikes
 * would move the rows all the time. While the pointer is on the chain none goes, or another would take its place.
 */
export const followAtm = (
  shown: ShownStrikes | null,
  { instrumentName, instrumentExpiry, displayRowMultiplier }: ChainProps,
  atmPrice: number,
  isPointedAt = false,
): ShownStrikes => {
  const chain = `${instrumentName} ${instrumentExpiry} ${displayRowMultiplier}`;
  const interval = InstrumentIntervals[instrumentName] ?? 1;
  const isSame = shown?.chain === chain;
  const isNear = isSame && Math.floor(Math.abs(atmPrice - shown.atmPrice) / interval) < 2;
  if (isNear && (isPointedAt || !shown.hasKept)) return shown;
  const strikes = generateStrikePriceList(atmPrice, instrumentName, displayRowMultiplier);
  const kept = isSame && isPointedAt && shown.atmPrice ? shown.strikes : [];
  const all = [...new Set([...strikes, ...kept])].sort((one, other) => one - other);
  return { chain, atmPrice, strikes: all, hasKept: all.length > strikes.length };
};

/** How many rows have come above the rows that stay; below 0 where some have gone. */
const rowsAbove = (before: readonly number[], after: readonly number[]): number => {
  const stays = before.findIndex((strike) => after.includes(strike));
  return stays < 0 ? 0 : after.indexOf(before[stays]!) - stays;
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
  const isPointedAt = usePointedAt(CHAIN_ROWS);
  const next = followAtm(shown, props, atmPrice, isPointedAt);
  if (next !== shown) setShown(next);

  const rows = useMemo(
    () => next.strikes.map((strike) => ({ ceStrike: strike, peStrike: strike })),
    [next.strikes],
  );

  const before = useRef<ShownStrikes>(undefined);
  const follow = () => {
    const last = before.current;
    before.current = next;
    if (!area.current) return;
    const isSame = last?.chain === next.chain;
    if (isSame) area.current.scrollTop += rowsAbove(last.strikes, next.strikes) * ROW_HEIGHT;
    // The chain does not scroll under the pointer, unless it is another chain or its ATM strike was unknown until now.
    if (!(isPointedAt && isSame && last.atmPrice)) bringAtmToMiddle(area.current);
  };
  useWhenChanged([next], follow, useLayoutEffect);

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
