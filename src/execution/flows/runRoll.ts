import { enqueueSnackbar } from 'notistack';
import {
  type BrokerAccount,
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
  /** The orders of each of these sold legs. */
  makeSells: (sold: readonly OrderLeg[]) => OrderExecutor[][];
  /** The legs that are sold. A paper roll may end before it makes their orders. */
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
const MAYBE_BOUGHT = 'it is not known whether the buy before it went through';
const NOTHING_LEFT = 'nothing was left to buy back there';
const NOT_SOLD_BY_PRIMARY = 'the primary account has not sold it';

const whyUnsold = (buys: readonly OrderExecutor[]): string =>
  buys.some(({ isUnclear }) => isUnclear) ? MAYBE_BOUGHT : NOT_BOUGHT;

/** The legs to be bought on an account, each with its orders there. */
const legsOn = (accountId: number, { buys }: Roll): Roll['buys'] => {
  const isMeant = ({ positionBroker }: OrderLeg) =>
    !positionBroker || positionBroker.id === accountId || accountId === PAPER_ACCOUNT_ID;
  return buys
    .filter(({ leg }) => isMeant(leg))
    .map(({ leg, orders }) => ({ leg, orders: orders.filter(({ brokerId }) => brokerId === accountId) }));
};

const buysOn = (accountId: number, roll: Roll): OrderExecutor[][] =>
  legsOn(accountId, roll).map(({ orders }) => orders);

/** Whether an account should hold any of the options of which it has nothing to buy back. */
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
  const judge = async ([accountId, orders]: [number, OrderExecutor[]]) => {
    if (!(await isAnyMissed(roll, accountId))) return orders;
    reportUnsold([orders], NOTHING_LEFT);
    return [];
  };
  reportUnsold(await Promise.all([...unheld].map(judge)), NOTHING_LEFT, 'info');
};

/** A broker may reject what it has taken. The account's stream places that again after a second. */
const PLACED_AGAIN_WITHIN_MS = 3000;
const LOOK_AGAIN_MS = 100;
const LOOK_AT_POSITIONS_MS = 1000;

/** A market order fills at once, or is ended. The sale does not wait for one at a limit, which may rest all day. */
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

/** Tells the trader that an account is short at both strikes, until he has closed any of either. */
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

/** Names what a broker rejects of a bought leg after the sales beside it have left. */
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

interface BoughtLeg {
  units: number;
  /** Units that the account lacks in the end. */
  missing: number;
}

/**
 * How many units of each leg are sold: no more than has been bought for it. A rule that moves neighbouring legs may
 * sell more legs than it buys: then they share what is bought.
 */
const unitsToSell = (sales: readonly number[], bought: readonly BoughtLeg[]): number[] => {
  const roomBy = (legs: readonly BoughtLeg[]) =>
    legs.some(({ missing }) => missing > 0)
      ? legs.reduce((sum, { units, missing }) => sum + units - missing, 0)
      : Number.POSITIVE_INFINITY;
  if (sales.length === bought.length)
    return sales.map((units, place) => Math.min(units, roomBy([bought[place]!])));
  let room = roomBy(bought);
  return sales.map((units) => {
    const sold = Math.min(units, room);
    room -= sold;
    return sold;
  });
};

/** The part of a roll that concerns one series. */
class SeriesRoll {
  readonly #begunAt = performance.now();
  readonly #primary: BrokerAccount | undefined;
  readonly #buysOfPrimary: OrderExecutor[][];
  /** Places of the new legs that the primary does not sell, because its broker has refused an order of the roll. */
  readonly #refused = new Set<number>();

  constructor(
    private readonly roll: Roll,
    /** The orders of each leg that is sold. */
    private readonly sells: OrderExecutor[][],
    private readonly run: OrderRun,
    /** By account: the sales for which it has nothing to buy back. */
    private readonly unheldBy: Map<number, OrderExecutor[]>,
  ) {
    this.#primary = roll.cache.getQueryData(primaryBrokerKey);
    this.#buysOfPrimary = buysOn(this.#primaryId, roll);
  }

  async carryOut(): Promise<void> {
    const orders = [...this.roll.buys.flatMap((buy) => buy.orders), ...this.sells.flat()];
    const accounts = new Set(orders.map(({ brokerId }) => brokerId));
    await Promise.all([...accounts].map((accountId) => this.#rollOn(accountId)));
  }

  async #rollOn(accountId: number): Promise<void> {
    const buys = buysOn(accountId, this.roll);
    const due = this.#dropUnheld(accountId, buys);
    const bought = await this.#buy(buys);
    if (!bought) {
      if (accountId === this.#primaryId) this.#noteRefused(due);
      this.#giveUp(due.flat(), whyUnsold(buys.flat()));
      return;
    }
    const units = unitsToSell(due.map(unitsOf), bought);
    const sales = due.map((orders, place) => this.#giveUp(orders, NOT_BOUGHT, units[place]));
    await Promise.all(sales.map((orders, place) => this.#sell(orders, place)));
    for (const [leg, { missing }] of bought.entries())
      void nameLostBuy(this.roll, buys[leg]!, sales.flat(), { since: this.#begunAt, missing });
  }

  get #primaryId(): number {
    return this.#primary?.id ?? 0;
  }

  /** An account that has none of one option gives up only the sale that goes with it. Answers the other sales. */
  #dropUnheld(accountId: number, buys: OrderExecutor[][]): OrderExecutor[][] {
    const own = this.sells.map((orders) => orders.filter(({ brokerId }) => brokerId === accountId));
    const isWithout = (bought: OrderExecutor[][], place: number) =>
      buys.length === own.length ? bought[place]?.length === 0 : bought.some((orders) => orders.length === 0);
    // A limit may keep an account from the new option. It follows its primary out of the old one all the same.
    const isUnheld = (orders: OrderExecutor[], place: number) =>
      isWithout(buys, place) &&
      (!orders.every(({ isExit }) => isExit) || isWithout(this.#buysOfPrimary, place));
    const unheld = own.filter(isUnheld).flat();
    if (unheld.length > 0) {
      this.run.drop(unheld);
      this.unheldBy.set(accountId, [...(this.unheldBy.get(accountId) ?? []), ...unheld]);
    }
    return own.map((orders, place) => (isUnheld(orders, place) ? [] : orders));
  }

  /** Buys these legs, and answers what has become of each; nothing where no sale may follow. */
  async #buy(legs: OrderExecutor[][]): Promise<BoughtLeg[] | undefined> {
    if (!(await this.run.all(legs.flat()))) return undefined;
    const bought = await Promise.all(
      legs.map(async (orders): Promise<BoughtLeg> => {
        const missing = await missingOf(this.roll, orders, this.#begunAt);
        return { units: unitsOf(orders), missing };
      }),
    );
    const isNothing = ({ units, missing }: BoughtLeg) => units > 0 && missing === units;
    // The family may get no copy of a part that has filled, but would get one of the sale.
    const isAnyUncopied = copiesItsFills(this.#primary) && bought.some(({ missing }) => missing > 0);
    return isAnyUncopied || bought.some(isNothing) ? undefined : bought;
  }

  #noteRefused(sales: OrderExecutor[][]): void {
    for (const [place, orders] of sales.entries())
      if (orders.some(({ isExit }) => !isExit)) this.#refused.add(place);
  }

  async #sell(orders: OrderExecutor[], place: number): Promise<void> {
    // Nothing would watch the new option at an account that holds it alone.
    if (this.#refused.has(place)) {
      if (orders.every((order) => order.isCalledOff?.())) this.run.drop(orders);
      else this.#giveUp(orders, NOT_SOLD_BY_PRIMARY);
      return;
    }
    const areSold = await Promise.all(orders.map((order) => this.run.one(order)));
    const isRefused = (order: OrderExecutor, slice: number) =>
      order.brokerId === this.#primaryId && !order.isExit && !areSold[slice] && !order.isUnclear;
    if (orders.length > 0 && orders.every(isRefused)) this.#refused.add(place);
  }

  /** Gives up what these orders would sell beyond so many units. Answers the orders that are left. */
  #giveUp(orders: OrderExecutor[], reason: string, beyond = 0): OrderExecutor[] {
    const { left, unsent } = this.run.cutTo(orders, beyond);
    reportUnsold([unsent], reason);
    return left;
  }
}

/** Each series rolls by itself: if the call of a straddle is refused, its put must be sold anew all the same. */
const bySeries = (roll: Roll): Roll[] => {
  const seriesOfLeg = ({ tradingSymbol }: OrderLeg) => seriesOf(tradingSymbol);
  const all = new Set([...roll.buys.map(({ leg }) => leg), ...roll.sold].map(seriesOfLeg));
  return [...all].map((series) => ({
    ...roll,
    buys: roll.buys.filter(({ leg }) => seriesOfLeg(leg) === series),
    sold: roll.sold.filter((leg) => seriesOfLeg(leg) === series),
  }));
};

const rollLive = async (roll: Roll, run: OrderRun): Promise<void> => {
  const sells = roll.makeSells(roll.sold);
  run.expectOrders(sells);
  const unheldBy = new Map<number, OrderExecutor[]>();
  const rolls = bySeries(roll).map((part) => {
    const own = sells.filter((_, place) => part.sold.includes(roll.sold[place]!));
    return new SeriesRoll(part, own, run, unheldBy).carryOut();
  });
  // By now each account has given up the sales for which it has nothing to buy back.
  void nameUnheld(roll, unheldBy);
  await Promise.all(rolls);
};

/** A paper order starts when its executor is made. */
const rollOnPaper = async (roll: Roll, run: OrderRun): Promise<void> => {
  const buys = buysOn(PAPER_ACCOUNT_ID, roll);
  if ((await run.all(buys.flat())) && buys.every((orders) => orders.length > 0))
    return void (await run.all(run.expectOrders(roll.makeSells(roll.sold))));
  const unsold = roll.sold.map(({ netQuantity, tradingSymbol }) => ({
    label: 'PaperTrade',
    quantity: Math.abs(netQuantity),
    tradingSymbol,
  }));
  // Another exit is closing all of it already.
  if (roll.buys.every(({ leg, orders }) => leg.isExit && orders.length === 0))
    reportUnsold([unsold], NOTHING_LEFT, 'info');
  else reportUnsold([unsold], whyUnsold(buys.flat()));
};

/** On each account the sells of a series wait for all its buys: otherwise it could be short at both strikes. */
export const runRoll = async (roll: Roll): Promise<FlowResult> => {
  const run = new OrderRun(roll);
  run.expectOrders(roll.buys.map(({ orders }) => orders));
  if (isOnPaper(roll.cache)) await Promise.all(bySeries(roll).map((part) => rollOnPaper(part, run)));
  else await rollLive(roll, run);
  return run.end();
};
