import { act, fireEvent, screen } from '@testing-library/react';
import { useState } from 'react';
import { brokerAccountsKey, type PositionsStoryRow, positionsStoryKey } from '../../../model';
import { useInstrumentStoreContext } from '../../../model/page';
import { MoveAway, MoveClose } from '../../../trading/positions/cells/shiftCells';
import { OpenPositionPopover } from '../../../trading/positions/OpenPositionPopover';
import type { PositionMode } from '../../../trading/positions/PositionPopover';
import { buildPositionGridRows } from '../../../trading/positions/positionRows';
import { hands } from '../lives/dashboard';

interface Focus {
  symbol: string;
  /** Of the key that he has pressed. */
  mode?: PositionMode;
}

const useGrid = () => {
  const { positionBroker, setPositionBroker } = useInstrumentStoreContext();
  const [focus, setFocus] = useState<Focus>();
  return { shownId: positionBroker.id, setPositionBroker, focus, setFocus };
};
const grid = {} as ReturnType<typeof useGrid>;

const rowsOf = (accountId: number): PositionsStoryRow[] =>
  hands.cache?.getQueryData(positionsStoryKey(accountId))?.data ?? [];

/** The one row of the shown account that he trades: the whole grid would be drawn for each of his accounts. */
export const PositionRow = () => {
  Object.assign(grid, useGrid());
  const { shownId, focus, setFocus } = grid;
  const story = rowsOf(shownId).find(({ tradingSymbol }) => tradingSymbol === focus?.symbol);
  const [row] = story ? buildPositionGridRows([story], story.netQuantity < 0 ? 'Sold' : 'Bought', false) : [];
  if (!row || !focus) return null;
  const close = () => setFocus(undefined);
  return focus.mode ? (
    <OpenPositionPopover
      {...{ row, mode: focus.mode, anchor: document.body, onClose: close }}
      setMode={() => {}}
      onExit={() => {}}
    />
  ) : (
    <>
      <MoveAway data={row} />
      <MoveClose data={row} />
    </>
  );
};

const focusOn = (focus: Focus) => act(() => grid.setFocus(focus));

/** Chooses the account whose positions are shown. */
export const showAccount = (id: number): void => {
  const accounts = hands.cache.getQueryData(brokerAccountsKey)!.data;
  act(() => grid.setPositionBroker(accounts.find((each) => each.id === id)!));
};

/** F1 to F4 on a row, a quantity, and Enter. */
export const pressKey = (mode: PositionMode, symbol: string, units: number): void => {
  focusOn({ symbol, mode });
  fireEvent.change(screen.getByPlaceholderText('Enter Qty'), { target: { value: String(units) } });
  fireEvent.click(screen.getByLabelText('Place order'));
};

export const pressCell = (label: string, symbol: string): void => {
  focusOn({ symbol });
  fireEvent.click(screen.getByLabelText(label));
};

/** "Exit", above the positions of whichever account. */
export const exitPositions = (share: 0.5 | 1): void => {
  fireEvent.mouseDown(screen.getByLabelText('Share of each position'));
  fireEvent.click(screen.getByRole('option', { name: `${share * 100}%` }));
  fireEvent.click(screen.getByText('Exit'));
};
