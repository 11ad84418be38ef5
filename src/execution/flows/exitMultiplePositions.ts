import { enqueueSnackbar } from 'notistack';
import {
  type BrokerAccount,
  getInstrumentDetails,
  indexContractExpirationsKey,
  readSymbol,
  seriesOf,
  setting,
  userSettingsKey,
} from '../../model';
import { stories } from '../accounts/stories';
import { createOrderPromises } from '../placement/createOrderPromises';
import { hedgesInTheWay, namesOf } from '../placement/decide/hedgesInTheWay';
import { strikeLimitRefusal } from '../placement/decide/orderLimits';
import { announceOrders } from '../placement/send/countOrders';
import type { ExitOwner, FlowResult, OrderExecutor, OrderLeg, OrderTicket } from '../records';
import { createHedges } from './createHedges';
import { whileDeciding } from './decisions';
import { feedIdOf } from './feedId';
import { type FlowPage, isOnPaper, runLegs, unitsByAccount } from './runExecutors';
import { runRoll } from './runRoll';

type LegOrders = ExitOwner &
  FlowPage &
  Pick<OrderTicket, 'logContext' | 'isRepeat'> & {
    legs: OrderLeg[];
    primaryBroker: BrokerAccount;
    /** On each account the sells wait for all its buys, and are not sent without them. */
    isRoll?: boolean;
    /** The roll of a stop loss or a target: it closes, whatever becomes of the new strike. */
    isLevel?: boolean;
    /** The sells may go first, if the user has set it so. */
    isSellFirstCheck?: boolean;
  };

const isOpening = ({ isExit, positionBroker }: OrderLeg) => !isExit && !positionBroker;

/** The lots of the smallest leg that a rule opens together with others, by underlying. */
const smallestLegsOf = (
  rule: OrderLeg['rule'],
  { legs, isRoll, cache }: LegOrders,
): OrderTicket['smallestLegLots'] => {
  const strategy = legs.filter((leg) => isOpening(leg) && leg.rule === rule);
  if (isRoll || strategy.length < 2) return undefined;
  const contracts = cache.getQueryData(indexContractExpirationsKey);
  const smallest: Record<string, number> = {};
  for (const { tradingSymbol, netQuantity } of strategy) {
    const { underlying, expiry } = readSymbol(tradingSymbol);
    const lots = Math.abs(netQuantity) / getInstrumentDetails(contracts, underlying, expiry).LotSize;
    smallest[underlying] = Math.min(lots, smallest[underlying] ?? lots);
  }
  return smallest;
};

const ticketOf = async (
  leg: OrderLeg,
  orders: LegOrders,
  smallestLegLots: OrderTicket['smallestLegLots'],
): Promise<OrderTicket & { returnExecutors: true }> => {
  const { tradingSymbol, positionBroker } = leg;
  const { brokerName } = orders.primaryBroker;
  return {
    queryClient: orders.cache,
    positionBroker: positionBroker ?? orders.primaryBroker,
    isSingleOrder: positionBroker !== undefined,
    // The primary's id is the one that has a price; each account looks up its own.
    instrumentID: await feedIdOf(orders.cache, tradingSymbol, brokerName),
    instrumentBroker: brokerName,
    orderQuantity: Math.abs(leg.netQuantity),
    orderSide: leg.action,
    tradingSymbol,
    logContext: orders.logContext,
    exitId: orders.exitId,
    isRepeat: orders.isRepeat,
    isExit: leg.isExit,
    smallestLegLots: isOpening(leg) ? smallestLegLots : undefined,
    isWhole: leg.isWhole,
    isLate: leg.isLate,
    rule: leg.isExit ? undefined : leg.rule,
    isPartOfRoll: orders.isRoll && !orders.isLevel,
    isExitSecondary: leg.isExitSecondary,
    corrects: leg.corrects,
    returnExecutors: true,
  };
};

interface LegTicket {
  leg: OrderLeg;
  ticket: OrderTicket & { returnExecutors: true };
}

/** The exit whose place a new leg takes; none where the entry of a neighbour that moves, too, has cancelled it out. */
const exitBefore = (entry: OrderLeg, legs: readonly OrderLeg[]): OrderLeg | undefined => {
  const ofSeries = legs.filter((leg) => seriesOf(leg.tradingSymbol) === seriesOf(entry.tradingSymbol));
  const entries = ofSeries.filter((leg) => !leg.isExit && leg.action === entry.action);
  const exits = ofSeries.filter((leg) => leg.isExit && leg.action !== entry.action);
  return exits[entries.indexOf(entry)];
};

/** Decides the exits of a roll first. Each new strike then gets as much on an account as its exit closes there. */
const decideRoll = (tickets: readonly LegTicket[]): Map<OrderLeg, OrderExecutor[]> => {
  const decided = new Map<OrderLeg, OrderExecutor[]>();
  for (const { leg, ticket } of tickets) if (leg.isExit) decided.set(leg, createOrderPromises(ticket));
  const legs = tickets.map(({ leg }) => leg);
  for (const { leg, ticket } of tickets) {
    if (leg.isExit) continue;
    const exit = exitBefore(leg, legs);
    const closing = (exit && decided.get(exit)) ?? [];
    decided.set(leg, createOrderPromises({ ...ticket, matchedOn: unitsByAccount(closing) }));
  }
  return decided;
};

const covers = (hedge: OrderLeg, { action, tradingSymbol, rule }: OrderLeg): boolean =>
  action === 'SELL' && rule === hedge.rule && seriesOf(tradingSymbol) === seriesOf(hedge.tradingSymbol);

const placeLegs = async (orders: LegOrders): Promise<FlowResult> => {
  const { cache, legs, setTimestamp } = orders;
  const smallestLegs = new Map(legs.map(({ rule }) => [rule, smallestLegsOf(rule, orders)]));
  // All tickets come first: an order counts from its decision, and nothing may fail between that and its run.
  const tickets = await whileDeciding(
    cache,
    Promise.all(
      legs.map(async (leg) => ({ leg, ticket: await ticketOf(leg, orders, smallestLegs.get(leg.rule)) })),
    ),
  );
  const decided =
    orders.isRoll && !isOnPaper(cache) ? decideRoll(tickets) : new Map<OrderLeg, OrderExecutor[]>();
  /** Sales are decided before their hedges, because a hedge is bought only where its sale is made. */
  const ordersOf = ({ leg, ticket }: LegTicket): OrderExecutor[] => {
    const known = decided.get(leg);
    if (known) return known;
    const sales = tickets.filter((each) => leg.isHedge && covers(leg, each.leg));
    const asked = sales.reduce((sum, sale) => sum + sale.ticket.orderQuantity, 0);
    const made = leg.isHedge
      ? createHedges(ticket, sales.flatMap(ordersOf), asked)
      : createOrderPromises(ticket);
    decided.set(leg, made);
    return made;
  };
  const decide = (side: OrderLeg['action']) =>
    tickets
      .filter(({ leg }) => leg.action === side)
      .map((each) => ({ leg: each.leg, orders: ordersOf(each) }));

  const buys = decide('BUY');
  if (orders.isRoll) {
    const sold = tickets.filter(({ leg }) => leg.action === 'SELL');
    // On paper the sells are made when the buys are through, but whoever exits everything has to know of them.
    const announced = new Map(
      isOnPaper(cache) ? sold.map(({ leg, ticket }) => [leg, announceOrders(ticket)]) : [],
    );
    const makeSells = (legs: readonly OrderLeg[]) =>
      sold
        .filter(({ leg }) => legs.includes(leg))
        .map((sale) => {
          announced.get(sale.leg)?.();
          return ordersOf(sale);
        });
    const roll = { buys, sold: sold.map(({ leg }) => leg), makeSells, cache, setTimestamp };
    return runRoll(roll).finally(() => {
      for (const end of announced.values()) end();
    });
  }
  const isSellFirst = setting(cache.getQueryData(userSettingsKey), 'isSellFirst');
  return runLegs({
    buys: buys.map((buy) => buy.orders),
    sells: decide('SELL').map((sell) => sell.orders),
    sellFirst: isSellFirst && orders.isSellFirstCheck === true,
    cache,
    setTimestamp,
  });
};

/** Places ready-made legs, entries as well as exits: the door of the rules and of the reconcile engine. */
export const exitMultiplePositions = async (input: LegOrders): Promise<FlowResult> => {
  const orders = { ...input, legs: input.legs.filter(({ netQuantity }) => netQuantity !== 0) };
  const { cache, legs, isRoll, isLevel, primaryBroker } = orders;
  if (legs.length === 0) return 'successful';
  try {
    const refusal = isRoll && !isLevel && strikeLimitRefusal(cache, legs);
    if (refusal) {
      enqueueSnackbar(`The roll is not sent: ${refusal}`, { variant: 'error' });
      return 'refused';
    }
    // By hand the trader may close the other side in this way, and the other rules have asked before.
    const hedges = isLevel ? hedgesInTheWay(legs, stories.read(cache, primaryBroker.id)?.data ?? []) : [];
    if (hedges.length === 0) return await placeLegs(orders);
    const notice = `Only the exit of the roll is sent: the new position would close your ${namesOf(hedges)}`;
    enqueueSnackbar(notice, { variant: 'error' });
    return await placeLegs({ ...orders, legs: legs.filter(({ isExit }) => isExit) });
  } catch (failure) {
    console.error('Error placing the legs:', failure);
    enqueueSnackbar('Exit positions failed.', { variant: 'error' });
    return 'refused';
  }
};
