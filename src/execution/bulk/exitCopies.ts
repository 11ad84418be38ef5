import type { BrokerAccount } from '../../model';
import { exitMultiplePositions } from '../flows/exitMultiplePositions';
import type { FlowPage } from '../flows/runExecutors';
import { takeSnapshot } from '../placement/decide/snapshot';
import { sideOrdersOf } from '../placement/underway/accountOrders';
import type { QueuedEntry } from '../placement/underway/ordersOnTheirWay';
import type { FlowResult, OrderLeg, OrderTicket } from '../records';
import { copiedSymbol, openingSide } from '../ticket';

/** The orders of all accounts are decided one after the other, all within this time. */
const TOGETHER_MS = 100;

interface CopiesExit extends FlowPage, Pick<OrderTicket, 'logContext'> {
  exitId: string | undefined;
  primary: BrokerAccount;
  family: readonly BrokerAccount[];
  /** Entries of options that the primary does not hold. */
  calledOff: readonly QueuedEntry[];
}

/**
 * An exit of everything may keep the primary from opening a position that a quicker family account has opened by then,
 * or is about to. Closes that position, and nothing of what the account has held before.
 */
export const exitCopies = ({
  primary,
  family,
  calledOff,
  ...page
}: CopiesExit): Promise<FlowResult> | undefined => {
  const { cache } = page;
  const market = takeSnapshot(cache);
  const legs = calledOff.flatMap(({ tradingSymbol, side, since }) =>
    family.flatMap((account): OrderLeg[] => {
      const copied = copiedSymbol({ tradingSymbol }, account, market);
      const action = openingSide({ orderSide: side });
      const dayOn = (each: typeof side) => sideOrdersOf(cache, account.id, copied, each).day;
      const decidedAt = since - TOGETHER_MS;
      const netQuantity = dayOn(side).enteredSince(decidedAt) - dayOn(action).exitedSince(decidedAt);
      if (netQuantity <= 0) return [];
      return [{ tradingSymbol: copied, netQuantity, action, isExit: true, positionBroker: account }];
    }),
  );
  return legs.length > 0 ? exitMultiplePositions({ ...page, legs, primaryBroker: primary }) : undefined;
};
