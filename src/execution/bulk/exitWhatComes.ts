import type { QueryClient } from '@tanstack/react-query';
import { type BrokerAccount, primaryBrokerKey } from '../../model';
import { decisionsMade } from '../flows/decisions';
import { exitMultiplePositions } from '../flows/exitMultiplePositions';
import type { SetTimestamp } from '../flows/runExecutors';
import { sideOrdersOf } from '../placement/underway/accountOrders';
import { positionsToCome } from '../placement/underway/ordersOnTheirWay';
import type { FlowResult, OrderLeg, OrderTicket } from '../records';
import { openingSide } from '../ticket';
import {
  type ActionSize,
  type Lots,
  ordersFor,
  type Position,
  type PositionOrder,
  positionOf,
} from './positionActions';

export interface WholeExit extends ActionSize, Pick<OrderTicket, 'logContext' | 'exitId'> {
  cache: QueryClient;
  setTimestamp: SetTimestamp;
  account: BrokerAccount;
  isSingleOrder?: boolean;
  lots: Lots;
  /** Which positions the exit means. */
  choose: (rows: Position[]) => Position[];
  /** What the exit has ordered for the positions that were open. */
  served: readonly PositionOrder[];
  /** For an exit that comes late: what has been ordered since this moment of the page's clock is meant to stay. */
  until?: number;
}

/** The positions that an account will hold when the orders that are opening any have filled. */
export const rowsToCome = (cache: QueryClient, accountId: number, orders: 'all' | 'entries'): Position[] =>
  positionsToCome(cache, accountId, orders).map(({ tradingSymbol, netQuantity }) =>
    positionOf(tradingSymbol, netQuantity),
  );

/**
 * Exits what orders on their way are opening at the moment of an exit of everything, whoever has sent them. Each option
 * gives its share once. The placement core lets these exits wait for the entries.
 */
export const exitWhatComes = async (exit: WholeExit): Promise<FlowResult | undefined> => {
  const { cache, account, lots, served, until, isSingleOrder, quantity, isPercentage } = exit;
  await decisionsMade(cache);
  const coming = exit.choose(rowsToCome(cache, account.id, 'entries'));
  const legs = ordersFor('exit', coming, exit, lots).flatMap(({ row, orderSide, ...whole }): OrderLeg[] => {
    const order = served.find(
      (one) => one.row.tradingSymbol === row.tradingSymbol && one.orderSide === orderSide,
    );
    const entries = sideOrdersOf(cache, account.id, row.tradingSymbol, openingSide({ orderSide }));
    const newer = until === undefined ? 0 : entries.day.enteredSince(until);
    const netQuantity = whole.quantity - (order?.quantity ?? 0) - newer;
    if (netQuantity <= 0) return [];
    return [
      {
        tradingSymbol: row.tradingSymbol,
        netQuantity,
        action: orderSide,
        isExit: true,
        isWhole: isPercentage && quantity === 1 && newer === 0,
        positionBroker: isSingleOrder ? account : undefined,
      },
    ];
  });
  if (legs.length === 0) return undefined;
  const { setTimestamp, logContext, exitId } = exit;
  const primaryBroker = cache.getQueryData(primaryBrokerKey) ?? account;
  return exitMultiplePositions({ legs, cache, setTimestamp, logContext, exitId, primaryBroker });
};
