import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { orderBookKey } from '../../execution';
import { isActing, loadOrderBook } from '../../execution/page';
import { quantityOwed } from '../../execution/underway';
import { quoteKey } from '../../marketdata';
import { isMarketOpen } from '../../marketdata/page';
import {
  accountLabel,
  type BrokerAccount,
  findNearestMultiple,
  getInstrumentDetails,
  type InstrumentId,
  indexContractExpirationsKey,
  type PositionsStoryRow,
  pause,
  positionsStoryKey,
  primaryBrokerKey,
  type TradingSymbol,
  userSettingsKey,
  utcDay,
  within,
} from '../../model';
import {
  cancelOrder,
  changeOrder,
  leaveOfStop,
  placeStopLossOrder,
  type ReportedOrder,
  readSlTarget,
  withdrawOrder,
  xtsFormat,
} from '../../orderupdates/page';
import { logError } from '../../shell/logging/page';
import { levelName } from '../ticks/positionRules';
import { areStopsAtBroker } from './areStopsAtBroker';
import { isOpenStopOrder, leftOf, ordersOf, restingBeside } from './openStopOrders';
import { isOwnStopLoss, planStopOrders, type StopOrderStep, type StopOrderTerms } from './planStopOrders';
import { answerStopFills } from './stopOrderFills';
import { findRefused, isLeftToProgram, notePlaced, noteRefused } from './stopsLeftToProgram';

export interface StopOrderPage {
  cache: QueryClient;
  /** The trader's default order quantity. */
  orderQuantity: number;
  setTimestamp: (orderId: string, time: number) => void;
}

type Placing = Extract<StopOrderStep, { place: unknown }>;

const isPlacing = (step: StopOrderStep): step is Placing => 'place' in step;

const isReducing = (step: StopOrderStep): boolean =>
  'cancel' in step || ('modify' in step && step.quantity < step.modify.quantity);

const isGrowing = (step: StopOrderStep): boolean => 'modify' in step && step.quantity > step.modify.quantity;

/** Stop orders for one instrument that the broker's order book has not shown yet. */
interface Placement {
  day: string;
  unanswered: number;
  /** The ids of the orders that the broker has taken. */
  ids: string[];
}

/** Milliseconds between the beginnings of two regular checks, and from the end of one to the next. */
const CHECK_INTERVAL = 5000;
const CHECK_REST = 4000;
/** How long the old primary's broker may hold up a new one, and how often its order book is read meanwhile. */
const RELEASE_PATIENCE = 5000;
const RELEASE_LOOK_MS = 400;

/** Keeps the stop orders at the primary's broker in line with the stop losses of its positions. */
export class StopOrderSync {
  readonly #placements = new Map<InstrumentId, Placement>();
  readonly #unanswered = new Set<Promise<void>>();
  #running: Promise<void> | undefined;
  #isAskedAgain = false;
  #restsUntil = 0;
  /** The options of the exits that are being decided at this moment. */
  readonly #exited = new Set<TradingSymbol>();
  /** Raised while the primary is about to change: nobody would keep a new stop order in line. */
  #isSuspended = false;

  /** Brings the stop orders in line. Never runs twice at a time: a call during a run causes another run after it. */
  run(page: StopOrderPage): Promise<void> {
    this.#isAskedAgain = this.#running !== undefined;
    this.#running ??= this.#runWhileAsked(page);
    return this.#running;
  }

  /**
   * Makes the stop orders of an option smaller before an exit leaves: one that fills beside the exit would turn the
   * position round. The orders of an exit are decided in one go, and each stop order is changed once for all of them,
   * since the broker counts every request.
   */
  giveWay(page: StopOrderPage, tradingSymbol: TradingSymbol): void {
    if (this.#exited.size === 0) queueMicrotask(() => this.#reduceExited(page));
    this.#exited.add(tradingSymbol);
  }

  #reduceExited(page: StopOrderPage): void {
    const { cache } = page;
    const exited = new Set(this.#exited);
    this.#exited.clear();
    const primary = cache.getQueryData(primaryBrokerKey);
    if (!primary || !areStopsAtBroker(cache.getQueryData(userSettingsKey), primary)) return;
    const plans = planAll(page, primary).filter(({ row }) => exited.has(row.tradingSymbol));
    // Making stop orders smaller is right whatever the order book says, and there is no time to read it.
    for (const step of plans.flatMap(({ steps }) => steps).filter(isReducing)) {
      change(step, cache, primary);
      // The stop order may have filled already, and what the exit has closed must not be opened anew at another strike.
      noteLeft(step, cache, primary);
    }
    this.#forgetShown(cache, primary);
    const unshown = plans.filter(({ row }) => this.#placements.has(row.instrumentId));
    if (unshown.length > 0) void this.#reduceUnshown(page, primary, unshown);
  }

  /** Makes newly placed stop orders smaller as soon as the order book shows them. */
  async #reduceUnshown(page: StopOrderPage, primary: BrokerAccount, plans: Plan[]): Promise<void> {
    await Promise.all(this.#unanswered);
    if (!(await readOrderBook(page.cache, primary))) return;
    this.#forgetShown(page.cache, primary);
    for (const { row } of plans)
      if (!this.#placements.has(row.instrumentId)) this.giveWay(page, row.tradingSymbol);
  }

  /** Called at every change of the market, but runs only now and then. */
  async check(page: StopOrderPage): Promise<void> {
    const start = performance.now();
    if (this.#running || start < this.#restsUntil) return;
    this.#restsUntil = start + CHECK_INTERVAL;
    await this.run(page);
    this.#restsUntil = Math.max(this.#restsUntil, performance.now() + CHECK_REST);
  }

  /** Takes the program's stop orders back from the broker, also those that are being placed just now. */
  async withdraw(cache: QueryClient, primary: BrokerAccount): Promise<void> {
    await this.#running;
    await Promise.all(this.#unanswered);
    const isFresh = await readOrderBook(cache, primary);
    if (areStopsAtBroker(cache.getQueryData(userSettingsKey), primary)) return;
    const answers = await cancelAll(ownStopOrders(cache, primary), primary);
    if (isFresh && answers.every(({ status }) => status === 'fulfilled')) return;
    const notice = 'Stop-loss orders may still stand at the broker. Please check the order book.';
    enqueueSnackbar(notice, { variant: 'error', brokerId: accountLabel(primary) });
  }

  /**
   * Takes the stop orders back, too, and places none until `resume`. Answers whether none is left, by the last order
   * book that the broker has shown.
   */
  async suspend(cache: QueryClient, primary: BrokerAccount): Promise<boolean> {
    this.#isSuspended = true;
    await within(RELEASE_PATIENCE, this.#clear(cache, primary)).catch(() => {});
    this.#forgetShown(cache, primary);
    return ownStopOrders(cache, primary).length === 0 && this.#placements.size === 0;
  }

  resume(page: StopOrderPage): void {
    this.#isSuspended = false;
    void this.run(page);
  }

  async #clear(cache: QueryClient, primary: BrokerAccount): Promise<void> {
    await this.#running;
    await Promise.all(this.#unanswered);
    await readOrderBook(cache, primary);
    // Once stop orders are placed again, a late answer must not take them back.
    if (!this.#isSuspended) return;
    await cancelAll(ownStopOrders(cache, primary), primary);
    // A cancellation that is taken may still be refused, and the order book tells of it a moment later.
    while (this.#isSuspended && ownStopOrders(cache, primary).length > 0) {
      await pause(RELEASE_LOOK_MS);
      await readOrderBook(cache, primary);
    }
  }

  #mayPlace(cache: QueryClient, primary: BrokerAccount): boolean {
    return !this.#isSuspended && areStopsAtBroker(cache.getQueryData(userSettingsKey), primary);
  }

  async #runWhileAsked(page: StopOrderPage): Promise<void> {
    do {
      this.#isAskedAgain = false;
      try {
        await this.#runOnce(page);
      } catch (failure) {
        console.error('Error checking the stop-loss orders:', failure);
        logError('The stop-loss orders could not be checked', { failure: String(failure) });
      }
    } while (this.#isAskedAgain);
    this.#running = undefined;
  }

  async #runOnce(page: StopOrderPage): Promise<void> {
    const { cache } = page;
    const primary = cache.getQueryData(primaryBrokerKey);
    if (!primary || !this.#mayPlace(cache, primary)) return;
    this.#forgetShown(cache, primary);
    if (planAll(page, primary).every(({ steps }) => steps.length === 0)) return;
    // If the order stream does not work, the cached book would make every run place the same orders.
    const isFresh = await readOrderBook(cache, primary);
    // The user may have switched off stop losses at the broker meanwhile.
    if (!this.#mayPlace(cache, primary)) return;
    // A stop loss that has been carried out needs no other order, so fills are answered first.
    answerStopFills(cache);
    this.#forgetShown(cache, primary);
    for (const { row, steps } of planAll(page, primary)) {
      for (const step of steps) change(step, cache, primary);
      const placings = steps.filter(isPlacing);
      if (placings.length === 0 || this.#placements.has(row.instrumentId)) continue;
      if (isFresh) this.#place(row, placings, page, primary);
      else reportUnplaced(row, primary);
    }
  }

  /** Forgets placements that the order book shows, and those that it never will: refused ones, or of another day. */
  #forgetShown(cache: QueryClient, primary: BrokerAccount): void {
    const orders = ordersOf(cache, primary);
    findRefused(cache, primary, orders);
    const shown = new Set(orders.map(({ id }) => id));
    for (const [instrumentId, { day, unanswered, ids }] of this.#placements) {
      const isSettled = unanswered === 0 && ids.every((id) => shown.has(id));
      if (isSettled || day !== utcDay()) this.#placements.delete(instrumentId);
    }
  }

  /** Places the orders without waiting for the broker. The placement core tells the user of refused ones. */
  #place(row: PositionsStoryRow, placings: Placing[], page: StopOrderPage, primary: BrokerAccount): void {
    const { cache } = page;
    const placement: Placement = { day: utcDay(), unanswered: placings.length, ids: [] };
    this.#placements.set(row.instrumentId, placement);
    const stopLoss = { row, record: readSlTarget(cache, 'sl', row.instrumentId) ?? {} };
    const surroundings = {
      cache,
      positionBroker: primary,
      thirdPartyBroker: primary.brokerName,
      setTimestamp: (orderId: string, time: number) => {
        placement.ids.push(orderId);
        notePlaced(cache, orderId, stopLoss);
        page.setTimestamp(orderId, time);
      },
    };
    for (const { place: orderSide, quantity: qty, stopPrice, tag } of placings) {
      const order = {
        tradingSymbol: row.tradingSymbol,
        qty,
        stopPrice,
        orderSide,
        OrderUniqueIdentifier: tag,
      };
      const answer: Promise<void> = placeStopLossOrder(order, surroundings).then((result) => {
        if (result === 'refused') noteRefused(cache, primary, stopLoss);
        placement.unanswered -= 1;
        this.#unanswered.delete(answer);
      });
      this.#unanswered.add(answer);
    }
  }
}

const ownStopOrders = (cache: QueryClient, primary: BrokerAccount): ReportedOrder[] =>
  ordersOf(cache, primary).filter((order) => isOpenStopOrder(order) && isOwnStopLoss(order));

const cancelAll = (orders: readonly ReportedOrder[], account: BrokerAccount) =>
  Promise.allSettled(orders.map(({ id }) => cancelOrder(account, id, 'program')));

const change = (step: StopOrderStep, cache: QueryClient, account: BrokerAccount): void => {
  const desk = { cache, account, format: xtsFormat };
  if ('cancel' in step) withdrawOrder(desk, step.cancel);
  else if ('modify' in step) changeOrder(desk, step.modify, changeTo(step));
  if (isGrowing(step)) noteLeft(step, cache, account);
};

const noteLeft = (step: StopOrderStep, cache: QueryClient, { id }: BrokerAccount): void => {
  if ('cancel' in step) leaveOfStop(cache, id, step.cancel.id, 0);
  else if ('modify' in step) {
    const { id: orderId, quantity, unfilled } = step.modify;
    leaveOfStop(cache, id, orderId, step.quantity - (quantity - unfilled));
  }
};

const changeTo = ({ quantity, stopPrice, tag }: StopOrderTerms) => ({
  modifiedOrderQuantity: quantity,
  modifiedLimitPrice: stopPrice,
  modifiedStopPrice: stopPrice,
  orderUniqueIdentifier: tag,
});

const readOrderBook = async (cache: QueryClient, primary: BrokerAccount): Promise<boolean> => {
  try {
    cache.setQueryData(orderBookKey(primary.id), await loadOrderBook(primary));
    return true;
  } catch (failure) {
    logError('The order book could not be read for the stop-loss orders', {
      account: accountLabel(primary),
      failure,
    });
    return false;
  }
};

const reportUnplaced = ({ tradingSymbol }: PositionsStoryRow, primary: BrokerAccount): void => {
  const notice = `The stop-loss order of ${tradingSymbol} could not be placed: the broker does not show its order book.`;
  enqueueSnackbar(notice, { variant: 'error', brokerId: accountLabel(primary) });
};

/** Used for contracts that do not say how much one order may hold. */
const USUAL_FREEZE_QUANTITY = 1800;

type Plan = ReturnType<typeof planAll>[number];

const planAll = ({ cache, orderQuantity }: StopOrderPage, primary: BrokerAccount) => {
  const contracts = cache.getQueryData(indexContractExpirationsKey);
  const stopOrders = ordersOf(cache, primary).filter(isOpenStopOrder);
  const story = cache.getQueryData(positionsStoryKey(primary.id))?.data ?? [];
  return story.map((row) => {
    const { LotSize: lotSize, FreezeQty } = getInstrumentDetails(contracts, row.instrument, row.expiry);
    const record = readSlTarget(cache, 'sl', row.instrumentId);
    const steps = planStopOrders(
      leftOf(cache, primary, row),
      record,
      stopOrders.filter(({ instrumentId }) => instrumentId === row.instrumentId),
      {
        lotSize,
        freezeQuantity: FreezeQty || USUAL_FREEZE_QUANTITY,
        resting: restingBeside(cache, primary, row),
        lastPrice: cache.getQueryData(quoteKey(row.instrumentId)) ?? 0,
        orderQuantity,
        toWholeLots: (quantity, lot) => findNearestMultiple(cache, quantity, lot),
      },
    );
    // A stop loss for what another has left goes to the broker only once that one's exit is paid: both could fill.
    const isNext = record?.armedAfter !== undefined && quantityOwed(cache, primary.id, row.tradingSymbol) > 0;
    // What the program is closing by itself needs no other order.
    const isOfProgram =
      isNext || isActing(cache, levelName('sl', row)) || isLeftToProgram(cache, row, record);
    // Before the opening the broker would refuse the order, and a refused order is not placed again.
    const mustWait = isOfProgram || !isMarketOpen();
    return { row, steps: mustWait ? steps.filter((step) => !isPlacing(step) && !isGrowing(step)) : steps };
  });
};
