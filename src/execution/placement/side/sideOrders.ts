import { DayOrders } from './dayOrders';
import { ExitGoal } from './exitGoal';
import { Flight } from './flight';
import { Handover } from './handover';
import { Landing, type SideParts } from './landing';
import { RestingExits } from './restingExits';
import { isTraded, type SideBooks } from './sideBooks';
import {
  type CountedOrder,
  cannotFill,
  type EndedBy,
  hasLeft,
  type OpenOrder,
  type OrderReport,
  type OrderTerms,
  openUnits,
  resizeOrder,
  type TrackedOrder,
} from './trackedOrder';

/** How long after its exit a price rule may sell: live at the event of the fill, on paper with the next prices. */
export const SALE_PATIENCE_MS = 3000;

/** What has become of an exit's orders, in units. */
export interface ExitOutcome {
  closed: number;
  /** Still open at the broker, though its flight has ended. */
  resting: number;
  leaving: number;
}

/**
 * The orders of one account on one side of one option. Every exit is cut by what they are still about to trade:
 *
 * - An order is **in flight** from its decision until the story shows its fill.
 * - An exit that is still open at the broker when its flight ends **rests** there, and may fill all day.
 * - A position is **reversed** when exits have closed more than there was.
 *
 * An example, for the buys of an option that is sold short:
 *
 * | what happens                                             | the story shows | in flight | resting |
 * | -------------------------------------------------------- | --------------- | --------- | ------- |
 * | 260 have been bought today                               | 260             | 0         | 0       |
 * | one exit buys 130, another 65                            | 260             | 195       | 0       |
 * | the first has filled                                     | 390             | 65        | 0       |
 * | 4 s later the broker's books have the second still open  | 390             | 0         | 65      |
 * | it fills after all                                       | 455             | 0         | 0       |
 */
export class SideOrders {
  /** All orders of the day, for questions about single ones. */
  readonly day = new DayOrders();
  /** Tells whether exits have closed all that they were meant to close. */
  readonly goal: ExitGoal;
  /** What the next page has to know, and what the last one has left. */
  readonly handover: Handover;
  readonly #flight: Flight;
  readonly #landing: Landing;
  readonly #resting = new RestingExits();
  /** When the last answer came, on the page's clock. */
  #answeredAt = 0;
  /** The order just taken back to be counted anew. The next one of its kind, exit or entry, is as old as that. */
  #recounted: Pick<TrackedOrder, 'isExit' | 'begunAt' | 'endedBy'> | undefined;

  constructor(private readonly books: SideBooks) {
    this.goal = new ExitGoal(books.shown);
    this.#flight = new Flight(books, this.#resting);
    const parts: SideParts = { books, day: this.day, flight: this.#flight, resting: this.#resting };
    this.#landing = new Landing(parts);
    this.handover = new Handover(parts, this.#landing);
  }

  /** In units. */
  inFlight(): number {
    return this.#flight.units;
  }

  /** The units of exits that rest at the broker. */
  resting(): number {
    return this.#flight.unitsAtRest;
  }

  add(terms: OrderTerms): CountedOrder {
    const { quantity, isExit, isQueued, isRetry, isForeseen } = terms;
    this.handover.noteOrder();
    const inFlight = this.#flight.begin();
    // An order that waits for its occasion may replace an exit that rests at the broker.
    const mayFillBefore = () => inFlight + (terms.awaitsOccasion ? 0 : this.restingExits);
    const takeBackGoal = isExit ? this.goal.add(mayFillBefore(), quantity) : undefined;
    const foreseenAt = isForeseen ? this.#flight.fulfil(quantity) : undefined;
    const recounted = this.#recounted?.isExit === isExit ? this.#recounted : undefined;
    const replaced = isRetry ? this.day.newestFirst.find(({ open, quantity }) => open < quantity) : undefined;
    const begunAt = isRetry
      ? (replaced?.begunAt ?? 0)
      : (recounted?.begunAt ?? foreseenAt ?? terms.decidedAt ?? performance.now());
    // Each field is named, because spreading the other terms would take three times as long.
    const order: TrackedOrder = {
      quantity,
      isExit,
      isSafeExit: terms.isSafeExit,
      awaitsOccasion: terms.awaitsOccasion,
      isAnnounced: terms.isAnnounced,
      isAtOwnPrice: terms.isAtOwnPrice,
      ownPrice: terms.ownPrice,
      purpose: terms.purpose,
      // An order that replaces a failed one belongs to the same exit.
      exitId: replaced?.exitId ?? terms.exitId,
      isOwed: replaced?.isOwed ?? terms.isOwed,
      rule: replaced?.rule ?? terms.rule,
      state: isQueued ? 'queued' : 'due',
      open: quantity,
      begunAt,
    };
    this.day.add(order);
    this.#flight.join(order);
    this.#landing.countedAt = performance.now();
    this.#flight.waitBeyond(quantity);
    this.#landing.putOff();
    if (recounted?.endedBy === 'program') this.#callOff(order);
    const drop = () => {
      this.#flight.reduce(order, order.open);
      this.#answer(order, '');
    };
    return {
      leaves: () => this.#leave(order),
      returns: () => {
        this.#flight.turn(order, 'refused');
        this.books.changed?.();
      },
      answered: (id) => this.#answer(order, id),
      cutTo: (units) => {
        this.#flight.reduce(order, order.open - units);
        order.quantity = units;
      },
      drop,
      takeBack: () => {
        takeBackGoal?.();
        this.#recounted = order;
        queueMicrotask(() => {
          this.#recounted = undefined;
        });
        drop();
      },
      isCalledOff: () => order.endedBy === 'program',
      isRejected: () => order.state === 'over' && order.open < order.quantity,
    };
  }

  /**
   * Counts an order that will follow another one and was decided together with it, until it is placed. Answers a
   * function that calls it off and tells how many units were not placed.
   */
  foresee(quantity: number, begunAt = performance.now(), follows?: string): () => number {
    this.handover.noteOrder();
    this.#flight.begin();
    // No order book can know a foreseen order.
    const order: TrackedOrder = { quantity, state: 'queued', open: quantity, follows, begunAt };
    this.#flight.foresee(order);
    this.#landing.putOff();
    return () => {
      const missing = order.open;
      this.#callOff(order);
      this.settle();
      return missing;
    };
  }

  /** Notes that so many of the foreseen units are not placed after all. */
  missForeseen(quantity: number): void {
    this.#flight.fulfil(quantity);
    this.#landing.awaitBooks();
    this.settle();
  }

  /** When the oldest entry was decided that has not left yet. Entries that are only foreseen count as well. */
  get queuedSince(): number | undefined {
    const queued = this.#flight.orders.filter(
      ({ state, isExit, isSafeExit }) => state === 'queued' && !isExit && !isSafeExit,
    );
    return queued.length > 0 ? Math.min(...queued.map(({ begunAt }) => begunAt)) : undefined;
  }

  /**
   * To be called when everything is exited. Entries that have not left never leave, foreseen ones included, and no
   * other order follows those that have left. Answers whether that has called off any entry that was not only foreseen.
   */
  callOffEntries(): boolean {
    const foreseen = this.#flight.forgetForeseen();
    const due = this.#callOffUnanswered(({ isExit, isSafeExit }) => !isExit && !isSafeExit);
    this.day.noteExitOfAll();
    if (this.entriesInFlight > 0) this.goal.noteLeftOver();
    this.settle();
    return due.some((order) => !foreseen.includes(order));
  }

  /** Calls off the entries of one rule, when the exit of that rule is decided. Answers how many units never leave. */
  callOffEntriesOf(rule: string): number {
    const inFlight = this.inFlight();
    this.#callOffUnanswered((order) => order.rule === rule);
    this.day.noteExitOf(rule);
    this.settle();
    return inFlight - this.inFlight();
  }

  /** Calls off an exit that nobody wants any more: what waits to be sent, or to be sent again, never leaves. */
  callOffExit(exitId: string): void {
    this.#callOffUnanswered((order) => order.exitId === exitId);
    this.settle();
  }

  /** Whether some of the units held come from orders that were still open when everything was exited. */
  isLeftOver(held: number): boolean {
    const { leftOverSince } = this.goal;
    return leftOverSince !== undefined && held > this.day.enteredSince(leftOverSince);
  }

  /**
   * Somebody else has traded on this side, and the story lacks so many units. Those that no known order has filled
   * count as in flight until the story shows them. Otherwise they would pass for fills of the known orders.
   */
  addOutside(unshown: number): void {
    const units = this.#flight.unexplained(unshown);
    if (units <= 0) return;
    this.#flight.begin();
    this.#flight.joinOutside(units);
    this.#landing.countedAt = performance.now();
    this.#landing.awaitBooks();
  }

  /** Takes off the units that a rejection or a cancellation has left unfilled. */
  takeOff(report: OrderReport, by?: EndedBy): void {
    const order = this.#reported(report);
    if (order) order.endedBy ??= by;
    if (order?.endedAt && !order.isExit) this.#landing.leftOpen.units -= report.unfilled;
    if (order && this.#resting.has(order)) this.#resting.takeOff(order, report.unfilled, report.quantity);
    else if (order) {
      const units = Math.min(order.open, report.unfilled);
      // Fills of resting exits have passed for fills of this order.
      if (order.isTakenForFilled) this.#resting.fill(units);
      this.#flight.reduce(order, units);
      this.#flight.turn(order, 'over');
    }
    this.settle();
  }

  /**
   * Counts an exit that rests at the broker and may fill at any moment, such as a stop order whose price has been
   * passed. An exit that is known already may have another quantity now.
   */
  addResting({ id, quantity, unfilled, isStop }: OpenOrder): void {
    const known = this.#resting.find(id);
    if (known) resizeOrder(known, quantity);
    if (known || this.#flight.orders.some((order) => order.id === id)) return;
    const placed = this.day.find(id);
    if (placed) placed.isTakenForFilled = false;
    this.#flight.begin();
    const now = performance.now();
    const terms = { id, quantity, isStop, isExit: true };
    const order: TrackedOrder = { ...terms, state: 'sent', open: unfilled, begunAt: now, endedAt: now };
    this.#resting.add(order);
    this.day.addFound(order);
  }

  get restingIds(): string[] {
    return this.#resting.ids;
  }

  get restingStops(): { ids: string[]; units: number } {
    const { ids, units } = this.#resting.stops;
    return { ids, units: Math.min(units, this.resting()) };
  }

  /** Units of exits that rest at the broker, without stop orders: those give way to an exit. */
  get restingExits(): number {
    return this.resting() - this.restingStops.units;
  }

  /** Finds the ids of resting exits. Answers whether the broker has told: an exit without one is not open any more. */
  async identifyResting(): Promise<boolean> {
    if (!this.#resting.hasUnidentified) return true;
    const open = await this.books.readOpenOrders();
    const isOther = ({ id }: OpenOrder) => !this.restingIds.includes(id) && !this.day.hasPlaced(id);
    this.#resting.identify(open?.filter(isOther) ?? []);
    return open !== undefined;
  }

  takeOffResting(id: string, unfilled: number): void {
    const order = this.#resting.find(id);
    if (order) this.#resting.takeOff(order, unfilled);
  }

  forgetResting(ids: readonly string[]): void {
    this.#resting.forget(ids);
  }

  /**
   * These exits rest no more, and the story shows what they have filled. If their fills had passed for those of newer
   * orders, the newer orders are in flight again. `unfilled` is absent where the broker does not tell.
   */
  endResting(orders: readonly { id: string; unfilled?: number }[]): void {
    const ended: TrackedOrder[] = [];
    const left = this.resting();
    for (const { id, unfilled } of orders) {
      const order = this.#resting.find(id);
      if (order && unfilled !== undefined) this.#resting.takeOff(order, unfilled);
      // The broker may never have had an exit without an answer: only what the story has gained is filled.
      else if (order && id === '') order.unfilled = Math.min(order.open, left);
      if (order?.state === 'over') ended.push(order);
    }
    this.forgetResting(orders.map(({ id }) => id));
    this.#flight.disown(openUnits(ended));
    const mistaken = -this.#flight.gained;
    if (mistaken <= 0) return;
    this.#flight.disown(-mistaken);
    this.#landing.flyAgain(mistaken);
  }

  /** Whether an order in the broker's book may be one of those in flight. Some of these have no id yet. */
  mayBeInFlight({ id, quantity }: OpenOrder): boolean {
    const isMeant = (order: TrackedOrder) => (order.id ? order.id === id : order.open === quantity);
    return this.inFlight() > 0 && this.#flight.orders.some(isMeant);
  }

  /**
   * How many units are still open at the broker, though they pass for filled because somebody else has traded. Where
   * the answer to an order named no id, a listed order of the same size stands for it.
   */
  mistakenIn(open: readonly OpenOrder[]): number {
    const isMeant = (order: TrackedOrder, { id, quantity }: OpenOrder) =>
      order.id ? id === order.id : order.id === '' && quantity === order.open;
    const own = open.filter((listed) => this.#flight.orders.some((order) => isMeant(order, listed)));
    return own.reduce((sum, { unfilled }) => sum + unfilled, 0) - (this.inFlight() - this.waitingExits);
  }

  /** Whether an order that is open at the broker is an exit that passes for filled. */
  isMistaken({ id }: Pick<OrderReport, 'id'>): boolean {
    const order = this.day.hasPlaced(id) ? this.day.find(id) : undefined;
    const isExit = order?.isExit && !order.isAtOwnPrice && order.endedAt !== undefined;
    return isExit === true && !this.restingIds.includes(id);
  }

  /** Notes that so many units, which had passed for fills of these orders, were traded by somebody else. */
  disown(units: number): void {
    this.#flight.disown(Math.max(0, units));
  }

  /**
   * Units of entries that are open at the broker after their flight has ended, or though they pass for filled. A
   * fill counts only when the story shows it: the order book may know of it earlier.
   */
  restingEntriesIn(open: readonly OpenOrder[]): number {
    const others = open.filter((order) => !this.mayBeInFlight(order));
    const listed = others.reduce((sum, { unfilled }) => sum + unfilled, 0);
    const { units, shown } = this.#landing.leftOpen;
    const gained = (this.books.shown() ?? 0) - shown;
    return Math.max(listed + Math.max(0, this.mistakenIn(open)), units - gained);
  }

  /** Units in flight of exits that wait for their occasion, and close nothing yet. */
  get waitingExits(): number {
    return this.#flight.unitsOf(({ awaitsOccasion }) => awaitsOccasion);
  }

  /** Units in flight of copies that are not placed yet. */
  get announcedInFlight(): number {
    return this.#flight.unitsOf(({ isAnnounced }) => isAnnounced);
  }

  /** Units in flight that may still come to nothing. All others are traded, and only the story lacks them. */
  get doubtfulInFlight(): number {
    return this.#flight.unitsOf((order) => !isTraded(this.books, order));
  }

  /** The units that are surely traded, though the story does not show them yet. */
  get tradedInFlight(): number {
    const traded = openUnits(this.#flight.orders.filter((order) => isTraded(this.books, order)));
    return Math.min(traded, this.inFlight() - this.doubtfulInFlight);
  }

  /** Units of resting exits that are surely traded, though the story does not show them yet. */
  get tradedAtRest(): number {
    const traded = this.#resting.orders.filter((order) => isTraded(this.books, order));
    return Math.min(openUnits(traded), this.resting());
  }

  /** Units surely traded but not shown yet, ordered before a moment of the page's clock, also by the last page. */
  unshownBefore(moment: number): number {
    const isOther = (order: TrackedOrder) => order.begunAt >= moment || !isTraded(this.books, order);
    return Math.max(0, this.inFlight() - openUnits(this.#flight.orders.filter(isOther)));
  }

  /** Whether an exit that rests may still fill, and has not done so already. */
  get isAnyWaiting(): boolean {
    return this.#resting.orders.some((order) => !isTraded(this.books, order));
  }

  /**
   * Whether the broker lists a resting exit as open that is no stop order. On the page, the fill of a stop order may
   * have passed for that of the exit.
   */
  get isAnyExitListed(): boolean {
    return this.#resting.orders.some(({ id, isStop }) => !isStop && id && this.books.stateOf(id)?.isOpen);
  }

  get entriesInFlight(): number {
    return this.#flight.unitsOf(({ isExit, state }) => !isExit && state !== 'outside');
  }

  /** Units in flight that the trader has ordered himself, to close or to open, and no level or rule. */
  get byHandInFlight(): number {
    return this.#flight.unitsOf(
      ({ exitId, rule, state }) => exitId === undefined && rule === undefined && state !== 'outside',
    );
  }

  /** Units that somebody else, or an exit that rested, has traded and that the story does not show yet. */
  get tradedBeside(): number {
    return this.#flight.unitsOf(({ state }) => state === 'outside') + this.tradedAtRest;
  }

  /** Answers a function: whether any exit that the broker has at this moment, or is getting, may still fill. */
  watchSent(): () => boolean {
    this.inFlight();
    const sent = this.#flight.orders.filter((order) => order.isExit && hasLeft(order));
    // The flight also lasts for a part that has not left, so only the others are compared with the story.
    const isAnyUnshown = () => {
      const { orders, gained } = this.#flight;
      return openUnits(orders.filter((order) => hasLeft(order) || order.state === 'outside')) > gained;
    };
    return () =>
      this.inFlight() > 0 &&
      isAnyUnshown() &&
      sent.some(({ open, endedAt }) => open > 0 && endedAt === undefined);
  }

  /** The units of exits that have not left, or that the broker does not tell of yet. */
  get unansweredExits(): number {
    const isUntold = (order: TrackedOrder) => order.id === undefined || this.#landing.isUnlisted(order);
    return openUnits(this.#flight.orders.filter((order) => order.isExit && isUntold(order)));
  }

  /** Units of exits that have not been sent yet, because the account takes only so many orders a second. */
  get unsentExits(): number {
    const isUnsent = (order: TrackedOrder) => order.isExit && !order.awaitsOccasion && !hasLeft(order);
    return openUnits(this.#flight.orders.filter(isUnsent));
  }

  /** The units of all entries of the day, with those that are foreseen. */
  get enteredToday(): number {
    return this.day.enteredSince(Number.NEGATIVE_INFINITY) + this.#flight.foreseenUnits;
  }

  get answeredAt(): number {
    return this.#answeredAt;
  }

  /** The orders that have been in flight at any time since that moment. */
  since(moment: number): readonly { open: number }[] {
    this.inFlight();
    return this.day.newestFirst.filter(({ endedAt }) => endedAt === undefined || endedAt >= moment);
  }

  /** What has become of an exit's orders, in units. Units that are missing there were refused. */
  outcomeOf(exitId: string): ExitOutcome {
    return this.#outcomeOf((order) => order.exitId === exitId);
  }

  /** Units that exits by hand have closed since that moment. Their orders have no `exitId`. */
  closedByHandSince(moment: number): number {
    const isMeant = ({ isExit, exitId, begunAt }: TrackedOrder) =>
      isExit === true && exitId === undefined && begunAt >= moment;
    return this.#outcomeOf(isMeant).closed;
  }

  #outcomeOf(isMeant: (order: TrackedOrder) => boolean): ExitOutcome {
    this.inFlight();
    this.resting();
    const outcome = { closed: 0, resting: 0, leaving: 0 };
    for (const order of this.day.newestFirst.filter(isMeant)) {
      outcome.closed += Math.max(0, order.filled ?? 0);
      if (this.#resting.has(order)) outcome.resting += order.open;
      // On paper an order passes for filled at once. If it was refused since, it is leaving again.
      else if (order.endedAt === undefined || !hasLeft(order)) outcome.leaving += order.open;
      else outcome.closed += Math.max(0, order.open - (order.unfilled ?? 0));
    }
    return outcome;
  }

  /** Settles at the end of the flight: to false when nobody knows what has become of its orders. */
  ended(): Promise<boolean> {
    return this.#flight.ended();
  }

  /** Settles as soon as less is in flight than now, or nothing. */
  lessened(): Promise<void> {
    return this.#flight.lessened();
  }

  /** Tells whoever waits what the story shows by now. */
  settle(): void {
    this.#landing.settle();
  }

  #leave(order: TrackedOrder): void {
    this.books.changed?.();
    // The order cannot have filled what the story has gained until now.
    if (cannotFill(order) && order.endedAt === undefined) this.inFlight();
    if (order.state !== 'over') this.#flight.turn(order, 'sent');
  }

  #answer(order: TrackedOrder, id: string): void {
    this.#leave(order);
    this.#flight.answer(order, id);
    this.#answeredAt = performance.now();
    if (order.endedAt === undefined && order.isAtOwnPrice) this.#flight.land([order]);
    this.#landing.awaitBooks();
  }

  /** Calls off the orders that are meant and have no answer yet. Answers those that had not left. */
  #callOffUnanswered(isMeant: (order: TrackedOrder) => boolean): TrackedOrder[] {
    // On paper an order passes for filled, and is in flight no more, before it is answered.
    const orders = new Set([...this.#flight.orders, ...this.day.newestFirst]);
    const unanswered = [...orders].filter((order) => order.id === undefined && isMeant(order));
    const due = unanswered.filter(({ state }) => state === 'queued');
    for (const order of due) this.#callOff(order);
    // An order that is being sent at this moment is not sent again, should it be refused.
    for (const order of unanswered) order.endedBy = 'program';
    return due;
  }

  #callOff(order: TrackedOrder): void {
    if (order.open === 0) return;
    order.endedBy = 'program';
    this.#flight.reduce(order, order.open);
    this.#answer(order, '');
  }

  /**
   * Finds the order that a stream tells of. The stream may be faster than the answer that tells the id, and some
   * answers never do: then an order of the same size that has left stands for it. A cancellation may be that of an
   * earlier order without an id, whose flight has ended.
   */
  #reported({ id, quantity, state }: OrderReport): TrackedOrder | undefined {
    const isWhole = (order: TrackedOrder) => !cannotFill(order) && order.open === quantity;
    const known = this.day.find(id);
    // Before the ids were known, this order took the report of another one of its size. So this order's own report now
    // goes to that one.
    if (known)
      return known.open < known.quantity && !known.endedAt ? this.#flight.orders.find(isWhole) : known;
    const isOlder = (order: TrackedOrder) => order.id === '' && order.endedAt && isWhole(order);
    if (state === 'cancelled' && this.day.newestFirst.some(isOlder)) return undefined;
    return this.#flight.orders.find((order) => !order.id && isWhole(order));
  }
}
