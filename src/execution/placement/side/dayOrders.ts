import { DEFAULT_TICK_SIZE, now } from '../../../model';
import {
  hasLeft,
  type OrderAtOwnPrice,
  type OrderReport,
  openUnits,
  type TrackedOrder,
} from './trackedOrder';

/** The orders that the program has placed today on one side of one option, also those that are over. */
export class DayOrders {
  readonly #placed: TrackedOrder[] = [];
  /** Exits that an earlier page or a stop loss has placed: they were found at the broker. */
  readonly #found: TrackedOrder[] = [];
  /** Of those placed: the orders at a price that the trader has named himself. */
  readonly #atOwnPrice: TrackedOrder[] = [];
  #allExitedAt = Number.NEGATIVE_INFINITY;
  /** When the rules that have opened here were last exited, by their names. */
  readonly #rulesExitedAt = new Map<string, number>();

  add(order: TrackedOrder): void {
    this.#placed.push(order);
    if (order.ownPrice) this.#atOwnPrice.push(order);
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

  /** The end of an order that was found may be heard of late. */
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
    const { id, quantity, limitPrice = 0 } = report;
    // While its id is not known, and some answers never name it, its size and price tell which it is.
    const isAlike = ({ ownPrice = 0 }: TrackedOrder) => Math.abs(ownPrice - limitPrice) < DEFAULT_TICK_SIZE;
    const mayBeMeant = (order: TrackedOrder) =>
      !order.id && order.open > 0 && order.quantity === quantity && isAlike(order);
    const { ownPrice } = this.find(id) ?? this.#atOwnPrice.find(mayBeMeant) ?? {};
    return ownPrice && (limitPrice || ownPrice);
  }

  /** What the next page has to know of these; nothing where there are none. */
  get atOwnPrice(): OrderAtOwnPrice[] | undefined {
    const open = this.#atOwnPrice.filter((order) => hasLeft(order) && order.open > 0);
    const keep = ({ id, quantity, open, isExit, ownPrice, begunAt }: TrackedOrder): OrderAtOwnPrice => {
      const at = now() - (performance.now() - begunAt);
      return { id, quantity, open, isExit, ownPrice, at };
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

  /** When the exit was decided that each account owes its share of; nothing for another order. */
  owedSince(id: string): number | undefined {
    const order = this.find(id);
    return order?.isOwed ? order.begunAt : undefined;
  }

  /** Whether an exit that is followed by name has been sent since: where fills are copied, only to pay what is owed. */
  hasPaidSince(moment: number): boolean {
    return this.#placed.some(({ exitId, begunAt }) => exitId !== undefined && begunAt > moment);
  }

  /**
   * Who has cancelled orders of an exit by hand: the trader, if he has any of them. Only what was sent again bears the name of
   * the exit; the first ones have been decided since then.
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
   * Whether an exit of everything, or of the rule that has opened by it, came after the reported order: then no sale follows
   * it, and no other entry.
   */
  isBeforeExitOfAll(report: OrderReport): boolean {
    const { begunAt = 0, rule = '' } = this.#reported(report) ?? {};
    return begunAt <= Math.max(this.#allExitedAt, this.#rulesExitedAt.get(rule) ?? Number.NEGATIVE_INFINITY);
  }

  /** Whether an exit of everything has kept the last one from leaving. */
  get wasCalledOff(): boolean {
    const last = this.#placed.at(-1);
    return last?.endedBy === 'program' && !last.id;
  }

  /** The units of entries that have been decided since a moment of the page's clock. */
  enteredSince(moment: number): number {
    return this.#decidedSince(moment, false);
  }

  /** Of these: what has not left yet, and so is not held either. */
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

  /** Before its answer has told the id it is the last of that size that has left. */
  #reported({ id, quantity }: OrderReport): TrackedOrder | undefined {
    const mayBeMeant = (order: TrackedOrder) =>
      !order.id &&
      order.state !== 'queued' &&
      !order.awaitsOccasion &&
      order.open > 0 &&
      order.quantity === quantity;
    return this.find(id) ?? this.#placed.findLast(mayBeMeant);
  }

  #decidedSince(moment: number, areExits: boolean): number {
    return this.#placed.reduce(
      (sum, { isExit = false, begunAt, open }) => sum + (isExit === areExits && begunAt > moment ? open : 0),
      0,
    );
  }
}
