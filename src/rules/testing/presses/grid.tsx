import { act, fireEvent, screen } from '@testing-library/react';
import { useState } from 'react';
import { brokerAccountsKey, type PositionsStoryRow, positionsStoryKey } from '../../../model';
import { useInstrumentStoreContext } from '../../../model/page';
import { AddActions } from '../../../trading/positions/cells/AddActions';
import { MoveToCustomStrike } from '../../../trading/positions/cells/MoveToCustomStrike';
import { PositionActions } from '../../../trading/positions/cells/PositionActions';
import { MoveAway, MoveClose, MoveTwoAway, MoveTwoClose } from '../../../trading/positions/cells/shiftCells';
import { OpenPositionPopover } from '../../../trading/positions/OpenPositionPopover';
import type { PositionMode } from '../../../trading/positions/PositionPopover';
import { buildPositionGridRows } from '../../../trading/positions/positionRows';
import { hands } from '../lives/dashboard';

/** The columns whose buttons trade, and what those are called. */
const cells = {
  Exit: [PositionActions, 'Exit'],
  Add: [AddActions, 'Add'],
  'Move Away': [MoveAway, 'Move Away'],
  'Move Close': [MoveClose, 'Move Close'],
  'Move Two Away': [MoveTwoAway, 'Move Away'],
  'Move Two Close': [MoveTwoClose, 'Move Close'],
  'Move To': [MoveToCustomStrike, 'Move To'],
} as const;
export type CellName = keyof typeof cells;

interface Focus {
  symbol: string;
  /** The mode of the key that the trader has pressed. */
  mode?: PositionMode;
  cell?: CellName;
}

const useGrid = () => {
  const { positionBroker, setPositionBroker } = useInstrumentStoreContext();
  const [focus, setFocus] = useState<Focus>();
  return { shownId: positionBroker.id, setPositionBroker, focus, setFocus };
};
const grid = {} as ReturnType<typeof useGrid>;

const rowsOf = (accountId: number): PositionsStoryRow[] =>
  hands.cache?.getQueryData(positionsStoryKey(accountId))?.data ?? [];

/** The one row of the shown account that the trader uses. The whole grid would be drawn for each of his accounts. */
export const PositionRow = () => {
  Object.assign(grid, useGrid());
  const { shownId, focus, setFocus } = grid;
  const story = rowsOf(shownId).find(({ tradingSymbol }) => tradingSymbol === focus?.symbol);
  const [row] = story ? buildPositionGridRows([story], story.netQuantity < 0 ? 'Sold' : 'Bought', false) : [];
  if (!row || !focus) return null;
  const close = () => setFocus(undefined);
  const [Cell] = cells[focus.cell ?? 'Exit'];
  return focus.mode ? (
    <OpenPositionPopover
      {...{ row, mode: focus.mode, anchor: document.body, onClose: close }}
      setMode={() => {}}
      onExit={() => {}}
    />
  ) : (
    <Cell key={focus.symbol} data={row} />
  );
};

const focusOn = (focus: Focus) => act(() => grid.setFocus(focus));

/** Chooses the account whose positions are shown. */
export const showAccount = (id: number): void => {
  const accounts = hands.cache.getQueryData(brokerAccountsKey)!.data;
  act(() => grid.setPositionBroker(accounts.find((each) => each.id === id)!));
};

/** F1 to F4 on a row, a quantity, and "Place order". */
export const pressKey = (mode: PositionMode, symbol: string, units: number): void => {
  focusOn({ symbol, mode });
  fireEvent.change(screen.getByPlaceholderText('Enter Qty'), { target: { value: String(units) } });
  fireEvent.click(screen.getByLabelText('Place order'));
};

/** A quantity in a cell of a row: a share, such as "1/2", or a number of units. */
export const pressCell = (cell: CellName, quantity: string | number, symbol: string): void => {
  focusOn({ symbol, cell });
  fireEvent.click(screen.getAllByLabelText(`${cells[cell][1]} ${quantity}`)[0]!);
};

/** "Exit" or "Add", above the positions of whichever account. */
export const tradeAll = (action: 'Exit' | 'Add', share: 0.5 | 1): void => {
  fireEvent.mouseDown(screen.getByLabelText('Share of each position'));
  fireEvent.click(screen.getByRole('option', { name: `${share * 100}%` }));
  fireEvent.click(screen.getByText(action));
};

/** Brings all positions to one quantity. */
export const matchAll = (units: number): void => {
  fireEvent.change(screen.getByPlaceholderText('Qty'), { target: { value: String(units) } });
  fireEvent.click(screen.getByText('Match'));
};
