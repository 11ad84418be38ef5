import { enqueueSnackbar } from 'notistack';
import {
  brokerAccountsKey,
  freshKey,
  PAPER_ACCOUNT_ID,
  pause,
  primaryBrokerKey,
  seriesOf,
  setting,
  type TradingSymbol,
  userSettingsKey,
  within,
} from '../../model';
import { copiesItsFills } from '../accounts/copiesItsFills';
import { shiftedSymbol } from '../accounts/copyTerms';
import { tellOfOption } from '../placement/tell/optionNotice';
import { sideOrdersOf } from '../placement/underway/accountOrders';
import { figuresOf } from '../placement/underway/exitedOption';
import { quantityOrderedSince } from '../placement/underway/ordersOnTheirWay';
import { mayHoldUnseen } from '../placement/watch/mayHoldUnseen';
import type { FlowResult, OrderExecutor, OrderLeg } from '../records';
import { type FlowPage, isOnPaper, OrderRun, type Unsent } from './runExecutors';

interface Roll extends FlowPage {
  buys: { leg: OrderLeg; orders: OrderExecutor[] }[];
  /** The orders of each sold leg. */
  makeSells: () => OrderExecutor[][];
  /** What is sold. A paper roll may not get that far. */
  sold: OrderLeg[];
}

/** "XTS1, XTS2 : 65 NIFTY 11AUG2026 CE 24500; XTS3 : 130 NIFTY 11AUG2026 CE 24500 not sold, because …" */
const reportUnsold = (
  accounts: readonly (readonly Unsent[])[],
  reason: string,
  variant: 'error' | 'info' = 'error',
): void => {
  const labels = new Map<string, string[]>();
  for (const orders of accounts) {
    const list = orders.map(({ quantity, tradingSymbol }) => `${quantity} ${tradingSymbol}`).join(', ');
    if (orders[0]) labels.set(list, [...(labels.get(list) ?? []), orders[0].label]);
  }
  if (labels.size === 0) return;
  const lists = [...labels].map(([list, names]) => `${names.join(', ')} : ${list}`);
  const notice = `${lists.join('; ')} not sold, because ${reason}.`;
  const brokerId = [...labels.values()].flat().join(', ');
  enqueueSnackbar(notice, { variant, brokerId, key: freshKey() });
};

const NOT_BOUGHT = 'the buy before it did not go through';
const NOT_SOLD_BY_PRIMARY = 'the primary account has not sold it';

/** What is to be bought on an account, with the orders that each leg has given there. */
const legsOn = (accountId: number, { buys }: Roll): Roll['buys'] => {
  const isMeant = ({ positionBroker }: OrderLeg) =>
    !positionBroker || positionBroker.id === accountId || accountId === PAPER_ACCOUNT_ID;
  return buys
    .filter(({ leg }) => isMeant(leg))
    .map(({ leg, orders }) => ({ leg, orders: orders.filter(({ brokerId }) => brokerId === accountId) }));
};

const buysOn = (accountId: number, roll: Roll): OrderExecutor[][] =>
  legsOn(accountId, roll).map(({ orders }) => orders);

/** Whether an account should have held any of what it has nothing of to buy back. */
const isAnyMissed = async (roll: Roll, accountId: number): Promise<boolean> => {
  const { cache } = roll;
  const account = cache.getQueryData(brokerAccountsKey)?.data.find(({ id }) => id === accountId);
  const unheld = legsOn(accountId, roll).filter(({ orders }) => orders.length === 0);
  const areMissed = unheld.map(({ leg: { tradingSymbol: ofPrimary, positionBroker } }) => {
    const isCopy = account && !positionBroker && accountId !== cache.getQueryData(primaryBrokerKey)?.id;
    const tradingSymbol = isCopy ? shiftedSymbol(account, ofPrimary) : ofPrimary;
    return mayHoldUnseen(cache, { accountId, tradingSymbol, ofPrimary, side: 'SELL' });
  });
  return (await Promise.all(areMissed)).includes(true);
};

/** An account where something is wrong has a notice of its own. The others share one. */
const nameUnheld = async (roll: Roll, unheld: ReadonlyMap<number, OrderExecutor[]>): Promise<void> => {
  const reason = 'nothing was left to buy back there';
  const judge = async ([accountId, orders]: [number, OrderExecutor[]]) => {
    if (!(await isAnyMissed(roll, accountId))) return orders;
    reportUnsold([orders], reason);
    return [];
  };
  reportUnsold(await Promise.all([...unheld].map(judge)), reason, 'info');
};

/** A broker may reject what it has taken. The account's stream places that again after a second. */
const PLACED_AGAIN_WITHIN_MS = 3000;
const LOOK_AGAIN_MS = 100;
const LOOK_AT_POSITIONS_MS = 1000;

/** A market order fills at once, or is ended. What rests at its limit may wait all day, and the sale does not wait for that. */
const FILL_PATIENCE_MS = 1000;
/** The order book may know of a fill before the positions do. */
const LOOK_FOR_FILL_MS = 50;

const unitsOf = (orders: readonly OrderExecutor[]): number =>
  orders.reduce((sum, { quantity }) => sum + quantity, 0);

/**
 * The units of a bought leg that its broker has taken and then ended, with no other order in their place. Waits a moment until
 * the orders have filled, and longer where any has been rejected by then.
 */
const missingOf = async (roll: Roll, bought: readonly OrderExecutor[], since: number): Promise<number> => {
  const { cache } = roll;
  if (!bought[0]) return 0;
  const { brokerId, tradingSymbol } = bought[0];
  const buys = sideOrdersOf(cache, brokerId, tradingSymbol, 'BUY');
  const fillDue = performance.now() + FILL_PATIENCE_MS;
  while (buys.doubtfulInFlight > 0 && performance.now() < fillDue)
    await within(LOOK_FOR_FILL_MS, buys.lessened()).catch(() => {});
  if (!bought.some((order) => order.isRejected?.())) return 0;
  const ofOption = buysOn(brokerId, roll)
    .flat()
    .filter((order) => order.tradingSymbol === tradingSymbol);
  const missing = () =>
    Math.max(0, unitsOf(ofOption) - quantityOrderedSince(cache, brokerId, tradingSymbol, 'BUY', since));
  const isPlacedAgain = setting(cache.getQueryData(userSettingsKey), 'retryOrder') > 0;
  const nextDue = () => performance.now() + (isPlacedAgain ? PLACED_AGAIN_WITHIN_MS : 0);
  for (let due = nextDue(); performance.now() < due; ) {
    await pause(LOOK_AGAIN_MS);
    while (buys.inFlight() > 0) {
      await buys.ended();
      due = nextDue();
    }
    if (missing() === 0) return 0;
  }
  return Math.min(missing(), unitsOf(bought));
};

const soldTwiceText = (options: string): string =>
  `a roll has sold the new strike, but not bought back ${options}. Close what is too much`;

/** Says so until he has closed any of either. */
const nameSoldTwice = async (
  { cache }: Roll,
  { brokerId: accountId, tradingSymbol, label }: OrderExecutor,
  sells: readonly OrderExecutor[],
): Promise<void> => {
  const newOption = sells.find(({ isExit }) => !isExit)?.tradingSymbol;
  if (!newOption) return;
  const entries = sideOrdersOf(cache, accountId, newOption, 'SELL');
  while (entries.inFlight() > 0) await entries.ended();
  const heldOf = (option: TradingSymbol) =>
    figuresOf(cache, { accountId, tradingSymbol: option, side: 'BUY' }).held;
  // A next roll buys back before it sells.
  const unitsSold = () => heldOf(tradingSymbol) + heldOf(newOption) + entries.inFlight();
  const most = unitsSold();
  if (heldOf(newOption) <= 0) return;
  const takeBack = tellOfOption(label, tradingSymbol, soldTwiceText);
  while (unitsSold() >= most) await pause(LOOK_AT_POSITIONS_MS);
  takeBack();
};

/** Names what is rejected of a bought leg only once the sales beside it have left. */
const nameLostBuy = async (
  roll: Roll,
  bought: readonly OrderExecutor[],
  sells: readonly OrderExecutor[],
  known: { since: number; missing: number },
): Promise<void> => {
  const [buy] = bought;
  if (!buy) return;
  const { brokerId, tradingSymbol, label, isExit } = buy;
  const buys = sideOrdersOf(roll.cache, brokerId, tradingSymbol, 'BUY');
  while (buys.inFlight() > 0) await buys.ended();
  const lost = (await missingOf(roll, bought, known.since)) - known.missing;
  if (lost <= 0) return;
  if (isExit) return nameSoldTwice(roll, buy, sells);
  const notice = `${label} : ${lost} ${tradingSymbol} was rejected after what it replaces had been sold. Please check the positions.`;
  enqueueSnackbar(notice, { variant: 'error', brokerId: label, key: freshKey() });
};

/** The part of a roll that concerns one series, with the orders of each leg that is sold there. */
const rollSeries = async (
  roll: Roll,
  sells: OrderExecutor[][],
  run: OrderRun,
  unheldBy: Map<number, OrderExecutor[]>,
): Promise<void> => {
  const begunAt = performance.now();
  const primary = roll.cache.getQueryData(primaryBrokerKey);
  const primaryId = primary?.id ?? 0;
  const buysOfPrimary = buysOn(primaryId, roll);
  /** The units that each leg lacks in the end; undefined where nothing is to be sold. */
  const buyAll = async (legs: OrderExecutor[][]) => {
    if (!(await run.all(legs.flat()))) return undefined;
    const missing = await Promise.all(legs.map((bought) => missingOf(roll, bought, begunAt)));
    const isNothing = (bought: OrderExecutor[], leg: number) =>
      bought.length > 0 && missing[leg] === unitsOf(bought);
    // The family may get no copy of a part, but gets one of the sale.
    const isAnyUncopied = copiesItsFills(primary) && missing.some((units) => units > 0);
    return isAnyUncopied || legs.some(isNothing) ? undefined : missing;
  };
  /** What is beyond so many units. Answers the orders that are left. */
  const giveUp = (orders: OrderExecutor[], reason: string, beyond = 0): OrderExecutor[] => {
    const { left, unsent } = run.cutTo(orders, beyond);
    reportUnsold([unsent], reason);
    return left;
  };
  /** The new options that the primary does not sell, for its broker has refused an order of the roll: by the places of their legs. */
  const refused = new Set<number>();
  const sell = async (orders: OrderExecutor[], place: number) => {
    // Nothing would watch it at an account that holds it alone.
    if (refused.has(place)) return void giveUp(orders, NOT_SOLD_BY_PRIMARY);
    const areSold = await Promise.all(orders.map((order) => run.one(order)));
    const isRefused = (order: OrderExecutor, slice: number) =>
      order.brokerId === primaryId && !order.isExit && !areSold[slice] && !order.isUnclear;
    if (orders.length > 0 && orders.every(isRefused)) refused.add(place);
  };
  const rollOn = async (accountId: number) => {
    const buys = buysOn(accountId, roll);
    const own = sells.map((orders) => orders.filter(({ brokerId }) => brokerId === accountId));
    // An account that has none of one option gives up the sale that goes with it, and not the whole roll.
    const hasPairs = buys.length === own.length;
    const isWithout = (bought: OrderExecutor[][], place: number) =>
      hasPairs ? bought[place]?.length === 0 : bought.some((orders) => orders.length === 0);
    // An account that a limit keeps from the new option follows its primary out of the old one all the same.
    const isMissing = (place: number) =>
      isWithout(buys, place) &&
      (!own[place]?.every(({ isExit }) => isExit) || isWithout(buysOfPrimary, place));
    const unheld = own.filter((_, place) => isMissing(place)).flat();
    if (unheld.length > 0) {
      run.drop(unheld);
      unheldBy.set(accountId, [...(unheldBy.get(accountId) ?? []), ...unheld]);
    }
    const due = own.map((orders, place) => (isMissing(place) ? [] : orders));
    const missing = await buyAll(buys);
    if (!missing) {
      const isNew = (orders: OrderExecutor[]) => orders.some(({ isExit }) => !isExit);
      if (accountId === primaryId)
        for (const [place, orders] of due.entries()) if (isNew(orders)) refused.add(place);
      return void giveUp(due.flat(), NOT_BOUGHT);
    }
    // No more is sold than has been bought for it. A rule that moves neighbours may sell more legs than it buys: then they
    // share what is bought.
    const groupOf = (place: number) => (hasPairs ? place : 0);
    const unsold = new Map<number, number>();
    const short = new Set<number>();
    for (const [leg, bought] of buys.entries()) {
      const group = groupOf(leg);
      unsold.set(group, (unsold.get(group) ?? 0) + unitsOf(bought) - missing[leg]!);
      if (missing[leg]) short.add(group);
    }
    const paired = due.map((orders, place) => {
      const group = groupOf(place);
      const left = short.has(group) ? giveUp(orders, NOT_BOUGHT, unsold.get(group)) : orders;
      unsold.set(group, (unsold.get(group) ?? 0) - unitsOf(left));
      return left;
    });
    await Promise.all(paired.map(sell));
    for (const [leg, bought] of buys.entries())
      void nameLostBuy(roll, bought, paired.flat(), { since: begunAt, missing: missing[leg]! });
  };
  const accounts = [...roll.buys.flatMap(({ orders }) => orders), ...sells.flat()].map(
    ({ brokerId }) => brokerId,
  );
  await Promise.all([...new Set(accounts)].map(rollOn));
};

/** The calls of a straddle and its puts do not wait for each other: refused, one would keep the other from being sold anew. */
const rollLive = async (roll: Roll, run: OrderRun): Promise<void> => {
  const sells = roll.makeSells();
  run.expectOrders(sells);
  const unheldBy = new Map<number, OrderExecutor[]>();
  const seriesOfLeg = ({ tradingSymbol }: OrderLeg) => seriesOf(tradingSymbol);
  const all = new Set([...roll.buys.map(({ leg }) => leg), ...roll.sold].map(seriesOfLeg));
  const rolls = [...all].map((series) => {
    const buys = roll.buys.filter(({ leg }) => seriesOfLeg(leg) === series);
    const sold = sells.filter((_, place) => seriesOfLeg(roll.sold[place]!) === series);
    return rollSeries({ ...roll, buys }, sold, run, unheldBy);
  });
  // By now each account has given up what it cannot pair.
  void nameUnheld(roll, unheldBy);
  await Promise.all(rolls);
};

/** A paper order starts when its executor is made. */
const rollOnPaper = async (roll: Roll, run: OrderRun): Promise<void> => {
  const buys = buysOn(PAPER_ACCOUNT_ID, roll);
  if ((await run.all(buys.flat())) && buys.every((orders) => orders.length > 0))
    return void (await run.all(run.expectOrders(roll.makeSells())));
  const unsold = roll.sold.map(({ netQuantity, tradingSymbol }) => ({
    label: 'PaperTrade',
    quantity: Math.abs(netQuantity),
    tradingSymbol,
  }));
  reportUnsold([unsold], NOT_BOUGHT);
};

/** On each account the sells of a series wait for all its buys: without them it would be short at both strikes. */
export const runRoll = async (roll: Roll): Promise<FlowResult> => {
  const run = new OrderRun(roll);
  run.expectOrders(roll.buys.map(({ orders }) => orders));
  await (isOnPaper(roll.cache) ? rollOnPaper : rollLive)(roll, run);
  return run.end();
};
