import { type PositionsStoryRow, primaryBrokerKey } from '../../model';
import { closeMoreLater } from '../flows/actingLevels';
import { exitMultiplePositions } from '../flows/exitMultiplePositions';
import { unitsThatStay } from '../flows/payExits';
import { closingSide } from '../placement/underway/accountOrders';
import { entriesOf, figuresOf, openedLater } from '../placement/underway/exitedOption';
import type { FlowResult } from '../records';
import type { WholeExit } from './exitWhatComes';
import { ordersFor } from './positionActions';

/** Answers a function to close the level's share of more units. What has been opened since the level acted stays. */
const moreOf = (exit: WholeExit, row: PositionsStoryRow): ((units: number) => Promise<FlowResult>) => {
  const { cache, account, lots, served, logContext, exitId, setTimestamp } = exit;
  const { tradingSymbol } = row;
  const side = closingSide(row);
  const option = { accountId: account.id, tradingSymbol, side };
  const { opened, held } = figuresOf(cache, option);
  const before = { since: performance.now(), opened, entering: entriesOf(cache, option).inFlight() };
  const ordered = served.find((order) => order.row.tradingSymbol === tradingSymbol)?.quantity ?? 0;
  return (units) => {
    // Where other exits were to leave nothing, the row still counts all that is held.
    const left = Math.min(held, Math.abs(row.netQuantity) + units);
    const netQuantity = Math.sign(row.netQuantity) * left;
    const [order] = ordersFor('exit', [{ ...row, netQuantity }], exit, lots);
    const closable = figuresOf(cache, option).held - openedLater(cache, option, before);
    const more = Math.max(0, Math.min((order?.quantity ?? 0) - ordered, closable));
    // The family may have closed its share by the exit that has come to nothing at the primary.
    const leg = { tradingSymbol, netQuantity: more, action: side, isExit: true, isLate: true };
    const primaryBroker = cache.getQueryData(primaryBrokerKey) ?? account;
    return exitMultiplePositions({ legs: [leg], cache, setTimestamp, logContext, exitId, primaryBroker });
  };
};

/**
 * A level closes its share of what the exits on their way leave. The trader may have taken away the level of such an
 * exit, or moved it. If the last order of that exit comes to nothing, the new level closes its share of that as well.
 */
export const exitWhatStays = (exit: WholeExit, positions: readonly PositionsStoryRow[]): void => {
  const { cache, account, exitId } = exit;
  if (!exitId) return;
  for (const row of positions) {
    const { tradingSymbol } = row;
    const staying = unitsThatStay(cache, { accountId: account.id, tradingSymbol, side: closingSide(row) });
    if (staying) closeMoreLater(cache, exitId, staying, moreOf(exit, row));
  }
};
