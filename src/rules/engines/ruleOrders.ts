import type { Mutation, QueryClient } from '@tanstack/react-query';
import {
  type ExitOwner,
  type FlowResult,
  LATE_POSITIONS_MS,
  type OrderLeg,
  shiftedSymbol,
} from '../../execution';
import {
  closingSide,
  isLeaving,
  orderBookOf,
  quantityOnItsWay,
  quantityOrderedSince,
  quantityOwed,
  sideOrdersOf,
} from '../../execution/underway';
import type { LogContext } from '../../gateway';
import { sinceFirstPrice } from '../../marketdata/page';
import {
  type BrokerAccount,
  brokerAccountsKey,
  type PositionsStoryRow,
  perPage,
  positionsStoryKey,
  takesPart,
  utcDay,
} from '../../model';
import { flowDecided, isToldByAnswers, ordersCounted } from '../ordersCounted';
import { familyAccounts } from '../reconcile/family';
import type { TickPage } from '../ticks/tickPage';
import { opposite } from './orderLegs';

/**
 * How a rule hands its orders over, and then keeps still until the primary's positions show them. It does not wait for
 * those of the family, since the broker of a family account may be silent for long.
 */

/** When a rule whose orders nobody has taken acts again: a broker that refuses everything must not be flooded. */
export const TRY_AGAIN_MS = 10_000;
/** The longest pause between two tries: each has its notices, but nothing tells when margin is free again. */
const LONGEST_PAUSE_MS = 60_000;

interface LastOrders {
  legs: readonly OrderLeg[];
  isRoll?: boolean;
  /** On the page's clock. */
  placedAt: number;
  /** The orders count as on their way at the primary, or are answered. */
  isCounted: boolean;
  isAnswered: boolean;
  counted?: Promise<void>;
  /** Set once nobody has taken the orders: how long the rule pauses, and until when on the page's clock. */
  refused?: { pauseMs: number; until: number };
}

/** The last orders of each rule, by the name that the rule gives itself. */
const lastOrders = perPage(() => new Map<string, LastOrders>());

type RuleOrders = ExitOwner & {
  orders: OrderLeg[];
  logContext: LogContext;
  isRoll?: boolean;
  isLevel?: boolean;
};

interface OrdersPage {
  cache: QueryClient;
  placeLegs: (orders: RuleOrders) => Promise<FlowResult>;
}

export const placeForRule = (page: OrdersPage, rule: string, input: RuleOrders): Promise<FlowResult> => {
  const { cache } = page;
  const { orders: legs, isRoll } = input;
  const placedAt = performance.now();
  const before = lastOrders(cache).get(rule)?.refused;
  const last: LastOrders = { legs, isRoll, placedAt, isCounted: false, isAnswered: false };
  lastOrders(cache).set(rule, last);
  const answer = page.placeLegs(input).finally(() => {
    last.isAnswered = true;
    last.isCounted = true;
  });
  void answer.then((result) => {
    if (result !== 'refused') return;
    const pauseMs = before ? Math.min(2 * before.pauseMs, LONGEST_PAUSE_MS) : TRY_AGAIN_MS;
    last.refused = { pauseMs, until: performance.now() + pauseMs };
  });
  last.counted = ordersCounted(cache, answer);
  void last.counted.then(() => {
    last.isCounted = true;
  });
  return answer;
};

/** Whether a rule pauses, since its broker has just refused its orders. */
export const isPausing = (cache: QueryClient, rule: string): boolean =>
  performance.now() < (lastOrders(cache).get(rule)?.refused?.until ?? 0);

type RulePage = Pick<TickPage, 'cache' | 'primary'>;

const isAnyOnItsWay = ({ cache, primary }: RulePage, legs: readonly OrderLeg[]): boolean =>
  legs.some(({ tradingSymbol, action }) => quantityOnItsWay(cache, primary.id, tradingSymbol, action) > 0);

const hasTaken = ({ cache, primary }: RulePage, { tradingSymbol, action }: OrderLeg, since: number) =>
  quantityOrderedSince(cache, primary.id, tradingSymbol, action, since) > 0;

/**
 * Whether a family account may still open what the primary has refused. The next try would open it twice there. A roll
 * cannot do that, since it sells only where it has bought back.
 */
const mayOpenTwice = (page: RulePage, { legs, isRoll, placedAt, isAnswered }: LastOrders): boolean =>
  !isAnswered && !isRoll && legs.some((leg) => !leg.isExit && !hasTaken(page, leg, placedAt));

/** Whether the primary's positions, by which a rule sizes its next orders, lack any of its last ones. */
export const hasOrdersOut = (page: RulePage, rule: string): boolean => {
  const last = lastOrders(page.cache).get(rule);
  if (!last) return false;
  return !last.isCounted || isAnyOnItsWay(page, last.legs) || mayOpenTwice(page, last);
};

/** Whether a rule's roll has closed an option, or is about to, and nothing has opened it since. */
export const isRolledAway = ({ cache, primary }: RulePage, tradingSymbol: string): boolean => {
  const isExitOfIt = (leg: OrderLeg) => leg.isExit && leg.tradingSymbol === tradingSymbol;
  return [...lastOrders(cache).values()].some(({ legs, isRoll, placedAt }) => {
    const exit = isRoll && legs.find(isExitOfIt);
    if (!exit) return false;
    return quantityOrderedSince(cache, primary.id, tradingSymbol, opposite(exit.action), placedAt) === 0;
  });
};

/** Settles when nothing of an order is on its way at an account any more. */
const legEnded = async (cache: QueryClient, accountId: number, leg: OrderLeg): Promise<void> => {
  const orders = sideOrdersOf(cache, accountId, leg.tradingSymbol, leg.action);
  // A rejection ends one flight, and its retry begins the next.
  while (orders.inFlight() > 0) await orders.ended();
};

/** Settles when none of a rule's last orders is on its way at the primary any more, whatever has become of them. */
export const ordersEnded = async ({ cache, primary }: RulePage, rule: string): Promise<void> => {
  const last = lastOrders(cache).get(rule);
  await last?.counted;
  for (const leg of last?.legs ?? []) await legEnded(cache, primary.id, leg);
};

/** Waits for `ordersEnded`. Answers whether the primary has taken any: then they cannot all be refused any more. */
export const areTaken = async (page: RulePage, rule: string): Promise<boolean> => {
  await ordersEnded(page, rule);
  const last = lastOrders(page.cache).get(rule);
  return last?.legs.some((leg) => hasTaken(page, leg, last.placedAt)) === true;
};

/**
 * Whether brokers reject in the end all that a rule has just ordered, at every account. To be asked while the orders go
 * out: an order that was never seen to count may have filled.
 */
export const areAllRejected = async ({ cache, primary }: RulePage, rule: string): Promise<boolean> => {
  const last = lastOrders(cache).get(rule);
  if (!last) return false;
  const copies = familyAccounts(cache, primary.id).flatMap((account) =>
    last.legs.map((leg) => ({
      account,
      leg: { ...leg, tradingSymbol: shiftedSymbol(account, leg.tradingSymbol) },
    })),
  );
  const orders = [...last.legs.map((leg) => ({ account: primary, leg })), ...copies];
  const isAnyLeft = () =>
    orders.some(({ account, leg }) => hasTaken({ cache, primary: account }, leg, last.placedAt));
  await last.counted;
  if (!isAnyLeft()) return false;
  for (const { account, leg } of orders) await legEnded(cache, account.id, leg);
  // What the trader has cancelled is not to be made again against his will.
  const isCancelled = orders.some(({ account, leg }) =>
    sideOrdersOf(cache, account.id, leg.tradingSymbol, leg.action).day.newestFirst.some(
      ({ begunAt, endedBy = 'broker' }) => begunAt >= last.placedAt && endedBy !== 'broker',
    ),
  );
  return !isAnyLeft() && !isCancelled;
};

type FlowInput = Partial<RuleOrders & Pick<OrderLeg, 'tradingSymbol' | 'isExit'>>;

const isFlowRunning = (cache: QueryClient, isMeant: (input: FlowInput, flow: Mutation) => boolean): boolean =>
  cache.isMutating({ predicate: (flow) => isMeant(flow.state.variables ?? {}, flow) }) > 0;

/** The running flows that `isCounted` has been asked for, and whether their orders count as on their way. */
const flowsCounted = new WeakMap<Mutation, boolean>();

const isCounted = (cache: QueryClient, flow: Mutation): boolean => {
  if (isToldByAnswers(cache)) return false;
  if (!flowsCounted.has(flow)) {
    flowsCounted.set(flow, false);
    void flowDecided(cache).then(() => flowsCounted.set(flow, true));
  }
  return flowsCounted.get(flow) === true;
};

/**
 * Whether a stop loss at the broker may just have filled: its price was reached, but is not any more. If the broker
 * does not show his books, nobody can tell, and the rule goes on after a while.
 */
const mayHaveStopped = ({ cache, primary }: RulePage, row: PositionsStoryRow): boolean => {
  const { day, restingStops } = sideOrdersOf(cache, primary.id, row.tradingSymbol, closingSide(row));
  const reachedAt = (id: string) => day.find(id)?.begunAt ?? 0;
  const recent = restingStops.ids.filter((id) => performance.now() - reachedAt(id) < LATE_POSITIONS_MS.usual);
  if (recent.length === 0) return false;
  const open = orderBookOf(cache, primary.id)?.open() ?? [];
  return recent.some((id) => !open.some((order) => order.id === id));
};

/**
 * Whether another exit is closing the position. That may be a stop loss of the same tick, which has been handed over
 * but has not reached the placement core yet.
 */
export const isBeingClosed = (page: TickPage, row: PositionsStoryRow): boolean => {
  const { cache, primary } = page;
  const closesIt = ({ isExit, tradingSymbol }: FlowInput) =>
    isExit === true && tradingSymbol === row.tradingSymbol;
  const isClosing = (input: FlowInput, flow: Mutation) => {
    const { orders = [] } = input;
    if (!closesIt(input) && !orders.some(closesIt)) return false;
    // A roll counts as closing until its new leg has been sold as well.
    return !isCounted(cache, flow) || isAnyOnItsWay(page, orders);
  };
  const isOwed = quantityOwed(cache, primary.id, row.tradingSymbol) > 0;
  if (isOwed || mayHaveStopped(page, row)) return true;
  return isLeaving(cache, primary.id, row) || isFlowRunning(cache, isClosing);
};

/** How long after the page's first price of the day a rule still waits for the positions of an account. */
const BOOKS_PATIENCE_MS = 5000;

/**
 * Whether the day's positions of an account are still being read: on a new page, and on one that has woken after the
 * opening. What fills before they come would count twice, or not at all.
 */
const isAnyBeingRead = ({ cache, primary }: TickPage): boolean => {
  // An account that has not answered by then may not do so all day, such as one whose session has ended.
  if (primary.isPaperTrade || sinceFirstPrice() > BOOKS_PATIENCE_MS) return false;
  const isRead = ({ id }: BrokerAccount) => {
    const story = cache.getQueryData(positionsStoryKey(id));
    return story !== undefined && (story.tradingDay ?? utcDay()) === utcDay();
  };
  const accounts = cache.getQueryData(brokerAccountsKey)?.data ?? [];
  return accounts.some((account) => takesPart(account) && account.token && !isRead(account));
};

/** Whether a rule that is due stays armed for now. */
export const mustWait = (page: TickPage, rule: string, traded: readonly PositionsStoryRow[]): boolean =>
  isAnyBeingRead(page) || hasOrdersOut(page, rule) || traded.some((row) => isBeingClosed(page, row));

export const isRollUnanswered = (cache: QueryClient): boolean =>
  isFlowRunning(cache, ({ isRoll }) => isRoll === true);
