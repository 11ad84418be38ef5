import type { QueryClient } from '@tanstack/react-query';
import type { FlowResult, OrderLeg } from '../../execution';
import { isLeaving, quantityOnItsWay, sideOrdersOf } from '../../execution/page';
import type { LogContext } from '../../gateway';
import type { PositionsStoryRow } from '../../model';
import type { TickPage } from '../ticks/followPositions';

/** How a rule hands its orders over, and how long it keeps still afterwards. */

interface LastOrders {
  legs: readonly OrderLeg[];
  isAnswered: boolean;
}

/** By page and by the name that a rule gives itself. */
const lastOrders = new WeakMap<QueryClient, Map<string, LastOrders>>();

interface RuleOrders {
  orders: OrderLeg[];
  logContext: LogContext;
  isRoll?: boolean;
  isLevel?: boolean;
}

export const placeForRule = (page: TickPage, rule: string, input: RuleOrders): Promise<FlowResult> => {
  const last = { legs: input.orders, isAnswered: false };
  lastOrders.set(page.cache, (lastOrders.get(page.cache) ?? new Map()).set(rule, last));
  return page.placeLegs(input).finally(() => {
    last.isAnswered = true;
  });
};

type RulePage = Pick<TickPage, 'cache' | 'primary'>;

/** Whether a rule's last orders are unanswered, or not yet in the positions from which it would size the next. */
export const hasOrdersOut = ({ cache, primary }: RulePage, rule: string): boolean => {
  const last = lastOrders.get(cache)?.get(rule);
  if (!last) return false;
  const isOnItsWay = (leg: OrderLeg) =>
    quantityOnItsWay(cache, primary.id, leg.tradingSymbol, leg.action) > 0;
  return !last.isAnswered || last.legs.some(isOnItsWay);
};

/** Settles when none of a rule's answered orders is on its way any more, whatever has become of them. */
export const ordersEnded = async ({ cache, primary }: RulePage, rule: string): Promise<void> => {
  for (const { tradingSymbol, action } of lastOrders.get(cache)?.get(rule)?.legs ?? []) {
    const orders = sideOrdersOf(cache, primary.id, tradingSymbol, action);
    // A rejection ends one flight, and its retry begins the next.
    while (orders.inFlight() > 0) await orders.ended();
  }
};

type FlowInput = Partial<RuleOrders & Pick<OrderLeg, 'tradingSymbol' | 'isExit'>>;

const isFlowRunning = (cache: QueryClient, isMeant: (input: FlowInput) => boolean): boolean =>
  cache.isMutating({ predicate: ({ state }) => isMeant(state.variables ?? {}) }) > 0;

/**
 * Whether another exit is closing the position. A stop loss of the same tick has been handed over, but has not
 * reached the placement core yet.
 */
export const isBeingClosed = ({ cache, primary }: TickPage, row: PositionsStoryRow): boolean => {
  const closesIt = ({ isExit, tradingSymbol }: FlowInput) =>
    isExit === true && tradingSymbol === row.tradingSymbol;
  return (
    isLeaving(cache, primary.id, row) ||
    isFlowRunning(cache, (input) => closesIt(input) || (input.orders ?? []).some(closesIt))
  );
};

/** Whether a rule that is due stays armed for now. */
export const mustWait = (page: TickPage, rule: string, traded: readonly PositionsStoryRow[]): boolean =>
  hasOrdersOut(page, rule) || traded.some((row) => isBeingClosed(page, row));

export const isRollUnanswered = (cache: QueryClient): boolean =>
  isFlowRunning(cache, ({ isRoll }) => isRoll === true);
