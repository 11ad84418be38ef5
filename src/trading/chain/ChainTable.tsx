import Box from '@mui/material/Box';
import Checkbox from '@mui/material/Checkbox';
import FormControlLabel from '@mui/material/FormControlLabel';
import { popoverClasses } from '@mui/material/Popover';
import Tooltip from '@mui/material/Tooltip';
import { type ReactNode, type RefObject, useCallback, useEffect, useState } from 'react';
import { sendsSpotPrice } from '../../marketdata';
import { isMarketOpen, useWebSocketContext } from '../../marketdata/page';
import { storedOiFlag } from '../../model';
import {
  setLocalStorageData,
  useInstrumentStoreContext,
  useOrderStoreContext,
  useWhenChanged,
} from '../../model/page';
import { readable } from '../../ui/page';
import { isTyping, useTradingKeys } from '../tradingKeys';
import { ChainPopover, modeKeys, type PopoverMode } from './ChainPopover';
import { ChainArea, ROW_HEIGHT } from './chainLayout';
import { type ChainCellSelection, type ChainLegs, cellName, namedCell, neighbourOf } from './selection';
import type { ChainKind } from './singleLegOrders';

/** The rows of a chain, as a selector. */
export const CHAIN_ROWS = 'tbody[aria-busy] tr';

/** Pixels between the edge and a cell that was scrolled into view. */
const MARGIN = 4;

const keepInView = (area: HTMLElement, cell: HTMLElement) => {
  const top = cell.getBoundingClientRect().top - area.getBoundingClientRect().top;
  const bottom = top + cell.offsetHeight;
  const headHeight = area.querySelector('thead')?.offsetHeight ?? 38;
  if (top < headHeight) area.scrollBy({ top: top - headHeight - MARGIN, behavior: 'smooth' });
  else if (bottom > area.clientHeight)
    area.scrollBy({ top: bottom - area.clientHeight + MARGIN, behavior: 'smooth' });
};

/** Rows that are drawn in advance on each side of the visible ones. */
const SPARE_ROWS = 4;

/** Rows far out of sight go on taking in their prices, but the browser neither measures nor draws them. */
const restFarRows = (area: HTMLElement) => {
  const first = Math.floor(area.scrollTop / ROW_HEIGHT) - SPARE_ROWS;
  const last = Math.ceil((area.scrollTop + area.clientHeight) / ROW_HEIGHT) + SPARE_ROWS;
  area.querySelectorAll<HTMLElement>('tbody tr').forEach((row, place) => {
    row.style.contentVisibility = place < first || place > last ? 'hidden' : 'visible';
  });
};

interface ChainTableProps {
  kind: ChainKind;
  /** What the arrow keys walk through, row by row. */
  rows: readonly ChainLegs[];
  areaRef: RefObject<HTMLDivElement | null>;
  /** The header cells between those of the open interest. */
  head: ReactNode;
  children: (selectedCell: ChainCellSelection | null) => ReactNode;
}

/** The head of the open interest. While its feed is away, the head says that the chain shows the last figures. */
const OpenInterestHead = ({ side }: { side: 'Call' | 'Put' }) => {
  const { isConnected } = useWebSocketContext();
  if (isConnected !== false || !isMarketOpen()) return <th>{side} OI</th>;
  return (
    <Tooltip title="No open interest comes in: these are the last figures">
      <Box component="th" sx={({ palette }) => ({ color: readable.warning(palette.mode) })}>
        Old OI
      </Box>
    </Tooltip>
  );
};

/** The frame of both option chains: the head, one selected price cell and the keys that move and trade it. */
export const ChainTable = ({ kind, rows, areaRef, head, children }: ChainTableProps) => {
  const { atmPrice, thirdPartyBroker, instrumentName } = useInstrumentStoreContext();
  const { oiFlag, setOiFlag } = useOrderStoreContext();
  const [selectedCell, setSelectedCell] = useState<ChainCellSelection | null>(null);
  const [mode, setMode] = useState<PopoverMode | null>(null);

  const cellOnScreen = useCallback(
    () =>
      selectedCell && areaRef.current?.querySelector<HTMLElement>(`[data-cell="${cellName(selectedCell)}"]`),
    [areaRef, selectedCell],
  );
  useEffect(() => {
    const cell = cellOnScreen();
    if (cell && areaRef.current) keepInView(areaRef.current, cell);
  }, [areaRef, cellOnScreen]);

  // New rows are new elements, and all are drawn at first.
  useWhenChanged([areaRef, rows], () => {
    const area = areaRef.current;
    if (!area) return;
    const rest = () => restFarRows(area);
    rest();
    area.addEventListener('scroll', rest, { passive: true });
    return () => area.removeEventListener('scroll', rest);
  });

  useEffect(() => {
    const select = (event: MouseEvent) => {
      const target = event.target as Element;
      const cell = target.closest<HTMLElement>('[data-cell]');
      // A button trades without moving the selection.
      if (target.closest(`.${popoverClasses.paper}`) || (cell && target.closest('button'))) return;
      setSelectedCell(cell ? namedCell(cell.dataset.cell ?? '') : null);
    };
    document.addEventListener('click', select);
    return () => document.removeEventListener('click', select);
  }, []);

  useTradingKeys('chain', ({ key, ctrlKey, metaKey, altKey }) => {
    if (!selectedCell || ctrlKey || metaKey || altKey) return false;
    if (isTyping() && key !== 'F1' && key !== 'F2') return false;
    const trade = modeKeys[key];
    if (trade) setMode(trade);
    else if (key.startsWith('Arrow')) setSelectedCell(neighbourOf(rows, selectedCell, key) ?? selectedCell);
    else return false;
    return true;
  });

  const anchor = useCallback(() => cellOnScreen() ?? areaRef.current!, [cellOnScreen, areaRef]);
  const switchOi = (isShown: boolean) => {
    setOiFlag(isShown);
    setLocalStorageData(storedOiFlag, isShown);
  };
  return (
    <>
      <ChainArea ref={areaRef} kind={kind} hasOi={oiFlag} isActive={selectedCell !== null}>
        {!atmPrice && (
          <div className="waiting">
            <span>
              {sendsSpotPrice(thirdPartyBroker, instrumentName)
                ? 'Waiting for prices. The strikes come with the first one.'
                : `${thirdPartyBroker} sends no price of ${instrumentName}. Its chain stays empty.`}
            </span>
          </div>
        )}
        <table aria-label={kind}>
          <thead>
            <tr>
              {oiFlag && <OpenInterestHead side="Call" />}
              {head}
              {oiFlag && <OpenInterestHead side="Put" />}
              <th>Total</th>
              <th>
                <FormControlLabel
                  label="OI"
                  slotProps={{ typography: { sx: { fontSize: 12, fontWeight: 600 } } }}
                  control={<Checkbox checked={oiFlag} onChange={(_, isShown) => switchOi(isShown)} />}
                />
              </th>
            </tr>
          </thead>
          <tbody aria-busy={!atmPrice}>{children(selectedCell)}</tbody>
        </table>
      </ChainArea>
      {selectedCell && mode && (
        <ChainPopover kind={kind} cell={selectedCell} mode={mode} setMode={setMode} anchor={anchor} />
      )}
    </>
  );
};
