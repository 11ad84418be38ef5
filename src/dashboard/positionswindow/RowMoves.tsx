import { enqueueSnackbar } from 'notistack';
import { Component, type MouseEvent } from 'react';
import type { BrokerWisePositions } from '../../execution';
import { accountLabel, type ShownAccount } from '../../model';

/** For so long after a move, a press may still be meant for the row that stood there before. */
const MEANT_MS = 1000;

/** When each row of an account was last moved by another one. */
const movedAt = new WeakMap<Element, number>();

/** Where the rows stand on the screen. */
const placesOfRows = () =>
  new Map([...document.querySelectorAll('.account')].map((row) => [row, row.getBoundingClientRect().top]));

interface RowMovesProps {
  accounts: readonly BrokerWisePositions[];
}

/** Notes which rows a new list of accounts moves, not those that move because the trader scrolls or opens a row. */
export class RowMoves extends Component<RowMovesProps> {
  override getSnapshotBeforeUpdate({ accounts }: RowMovesProps) {
    return accounts.length > 0 && accounts !== this.props.accounts ? placesOfRows() : null;
  }

  override componentDidUpdate(_: unknown, __: unknown, before: ReturnType<typeof placesOfRows> | null): void {
    if (!before) return;
    for (const [row, place] of placesOfRows())
      if (place !== before.get(row)) movedAt.set(row, performance.now());
  }

  override render() {
    return null;
  }
}

/** Whether a press is in a row that has just been moved; then a notice says so. The keyboard focus stays on its row. */
export const refuseIfMoved = ({ currentTarget, detail }: MouseEvent, account: ShownAccount): boolean => {
  const moved = movedAt.get(currentTarget.closest('.account')!);
  if (detail === 0 || moved === undefined || performance.now() - moved > MEANT_MS) return false;
  const notice = `The rows have just moved, so nothing was exited. Another press exits ${accountLabel(account)}.`;
  enqueueSnackbar(notice, { variant: 'warning' });
  return true;
};
