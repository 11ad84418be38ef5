import { DEFAULT_TICK_SIZE, now } from '../../../model';
import {
  hasLeft,
  type OrderAtOwnPrice,
  type OrderReport,
  openUnits,
  type TrackedOrder,
} from './trackedOrder';

/** While an order's id is not known, and some answers never name it, its size tells which reports may be about it. */
const mayBeMeant = (order: TrackedOrder, { quantity }: OrderReport): boolean =>
  !order.id &&
  !order.toldId &&
  order.state !== 'queued' &&
  !order.awaitsOccasion &&
  order.open > 0 &&
  order.quantity === quantity;

/** The orders that the program has placed today on one side of one option, also those that are over. */
export class DayOrders {
  readonly #placed: TrackedOrder[] = [];
  /** Exits that an earlier page or a stop loss has placed: they were found at the broker. */
  readonly #found: TrackedOrder[] = [];
  #allExitedAt = Number.NEGATIVE_INFINITY;
  /** When the rules that have opened here were last exited, by their names. */
  readonly #rulesExitedAt = new Map<string, number>();

  add(order: TrackedOrder): void {
    this.#placed.push(order);
  }

  addFound(order: TrackedOrder): void {
    this.#found.push(order);
  }

  get newest(): TrackedOrder | undefined {
    return this.#placed.at(-1);
  }

  get newestFirst(): TrackedOrder[] {
    return this.#placed.toReversed();
  }

  hasPlaced(id: string): boolean {
    return this.#placed.some((order) => order.id === id);
  }

  /** Also finds an exit that was found at the broker, as its end may be heard of late. */
  find(id: string): TrackedOrder | undefined {
    const isMeant = (order: TrackedOrder) => order.id === id;
    return this.#placed.findLast(isMeant) ?? this.#found.findLast(isMeant);
  }

  /** Whether the reported order was marked as an exit; nothing for one that is not known here. */
  wasExit(report: OrderReport): boolean | undefined {
    const order = this.#reported(report);
    return order && order.isExit === true;
  }

  /** The limit that the trader has named himself for the reported order, or has changed it to since. */
  ownPriceOf(report: OrderReport): number | undefined {
    const { id, limitPrice = 0 } = report;
    const isAlike = ({ ownPrice = 0 }: TrackedOrder) => Math.abs(ownPrice - limitPrice) < DEFAULT_TICK_SIZE;
    const order = this.#named(id) ?? this.#placed.find((each) => mayBeMeant(each, report) && isAlike(each));
    if (!order?.ownPrice) return undefined;
    order.toldId = id;
    return limitPrice || order.ownPrice;
  }

  /** The trader has named a new limit, or with 0 the market. An exit that the program has priced is not held to it. */
  changePrice(report: OrderReport, limitPrice: number): void {
    const order = this.#reported(report);
    if (!order || (order.isExit && !order.isAtOwnPrice)) return;
    Object.assign(order, { isAtOwnPrice: true, ownPrice: limitPrice, toldId: report.id });
  }

  /** The open orders at the trader's own price, as the next page has to know them; nothing where there are none. */
  get atOwnPrice(): OrderAtOwnPrice[] | undefined {
    const open = this.#placed.filter((order) => order.ownPrice && hasLeft(order) && order.open > 0);
    const keep = (order: TrackedOrder): OrderAtOwnPrice => {
      const { id, toldId, quantity, open, isExit, ownPrice, begunAt } = order;
      const at = now() - (performance.now() - begunAt);
      return { id: id || toldId, quantity, open, isExit, ownPrice, at };
    };
    return open.length > 0 ? open.map(keep) : undefined;
  }

  takeUpAtOwnPrice(orders: readonly OrderAtOwnPrice[] = []): void {
    for (const { at, ...order } of orders) {
      const begunAt = performance.now() - (now() - at);
      this.add({ ...order, state: 'sent', isAtOwnPrice: true, begunAt, endedAt: begunAt });
    }
  }

  noteExitOfAll(): void {
    this.#allExitedAt = performance.now();
  }

  noteExitOf(rule: string): void {
    this.#rulesExitedAt.set(rule, performance.now());
  }

  /** When an order was decided that is part of an exit which each account owes; nothing for any other order. */
  owedSince(id: string): number | undefined {
    const order = this.find(id);
    return order?.isOwed ? order.begunAt : undefined;
  }

  /** Whether an order with an `exitId` was decided since. Where fills are copied, such orders only pay what is owed. */
  hasPaidSince(moment: number): boolean {
    return this.#placed.some(({ exitId, begunAt }) => exitId !== undefined && begunAt > moment);
  }

  /**
   * Who has cancelled orders of an exit by hand: the trader, if he has cancelled any of them. Only orders that were
   * sent again carry the `exitId`. The first ones are known by having been decided since that moment.
   */
  cancelledBy({ exitId }: { exitId: string }, since: number): 'trader' | 'unknown' | undefined {
    const enders = this.#placed.map(
      (order) =>
        order.isExit && (order.exitId ?? exitId) === exitId && order.begunAt >= since && order.endedBy,
    );
    return (['trader', 'unknown'] as const).find((ender) => enders.includes(ender));
  }

  isAllExitedSince(moment: number): boolean {
    return this.#allExitedAt >= moment;
  }

  /**
   * Whether everything, or the rule that had placed the reported order, was exited after it. Then neither a sale nor
   * another entry follows the order.
   */
  isBeforeExitOfAll(report: OrderReport): boolean {
    const { begunAt = 0, rule = '' } = this.#reported(report) ?? {};
    return begunAt <= Math.max(this.#allExitedAt, this.#rulesExitedAt.get(rule) ?? Number.NEGATIVE_INFINITY);
  }

  /** Whether an exit has kept the last order from leaving. */
  get wasCalledOff(): boolean {
    const last = this.#placed.at(-1);
    return last?.endedBy === 'program' && !last.id;
  }

  /** The units of entries that have been decided since a moment of the page's clock. */
  enteredSince(moment: number): number {
    return this.#decidedSince(moment, false);
  }

  /** Units of entries that were decided since that moment and have not left yet, and so are not held either. */
  unsentSince(moment: number): number {
    return openUnits(
      this.#placed.filter(({ isExit, state, begunAt }) => !isExit && state === 'queued' && begunAt > moment),
    );
  }

  /** The units of entries without those of safe exits, which are not marked as exits. */
  openedSince(moment: number): number {
    return openUnits(
      this.#placed.filter(({ isExit, isSafeExit, begunAt }) => !isExit && !isSafeExit && begunAt > moment),
    );
  }

  exitedSince(moment: number): number {
    return this.#decidedSince(moment, true);
  }

  /** The order with this id, of which the answer or a later message has told. */
  #named(id: string): TrackedOrder | undefined {
    return this.find(id) ?? this.#placed.find(({ toldId }) => toldId === id);
  }

  /** The order that a report is about. While its id is not known, that is the last order of its size that has left. */
  #reported(report: OrderReport): TrackedOrder | undefined {
    return this.#named(report.id) ?? this.#placed.findLast((order) => mayBeMeant(order, report));
  }

  #decidedSince(moment: number, areExits: boolean): number {
    return this.#placed.reduce(
      (sum, { isExit = false, begunAt, open }) => sum + (isExit === areExits && begunAt > moment ? open : 0),
      0,
    );
  }
}
