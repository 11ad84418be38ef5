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

/** A price rule's sale comes with the event of the fill, on paper with the next prices. */
export const SALE_PATIENCE_MS = 3000;

/** In units. */
export interface ExitOutcome {
  closed: number;
  /** Open at the broker, for it has waited too long to be in flight. */
  resting: number;
  leaving: number;
}

/**
 * The orders of one account on one side of one option. Every exit is cut by what they are still about to trade:
 *
 * - An order is **in flight** from its decision until the story shows its fill.
 * - An exit that the broker has open by then is in flight no more. It **rests** there, and may fill all day.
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
  /** All of the day, for questions about single orders. */
  readonly day = new DayOrders();
  /** For those who judge whether exits have closed what they were to close. */
  readonly goal: ExitGoal;
  /** For the next page, and what the last one has left. */
  readonly handover: Handover;
  readonly #flight: Flight;
  readonly #landing: Landing;
  readonly #resting = new RestingExits();
  /** When the last answer came, on the page's clock. */
  #answeredAt = 0;
  /** The order just taken back to be counted anew. What replaces it, an exit or an entry like it, is as old as that. */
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
    // One that waits may take the place of what rests.
    const mayFillBefore = () => inFlight + (terms.awaitsOccasion ? 0 : this.restingExits);
    const takeBackGoal = isExit ? this.goal.add(mayFillBefore(), quantity) : undefined;
    const foreseenAt = isForeseen ? this.#flight.fulfil(quantity) : undefined;
    const recounted = this.#recounted?.isExit === isExit ? this.#recounted : undefined;
    const replaced = isRetry ? this.day.newestFirst.find(({ open, quantity }) => open < quantity) : undefined;
    const begunAt = isRetry
      ? (replaced?.begunAt ?? 0)
      : (recounted?.begunAt ?? foreseenAt ?? terms.decidedAt ?? performance.now());
    // Each by its name: with a rest of the terms it takes three times as long.
    const order: TrackedOrder = {
      quantity,
      isExit,
      isSafeExit: terms.isSafeExit,
      awaitsOccasion: terms.awaitsOccasion,
      isAnnounced: terms.isAnnounced,
      isAtOwnPrice: terms.isAtOwnPrice,
      ownPrice: terms.ownPrice,
      purpose: terms.purpose,
      // What takes the place of an order that has failed goes on with the same exit.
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
   * Counts an order that is yet to follow another one, until it is placed, and was decided with that. Answers what calls it
   * off, and tells then how much of it was not placed.
   */
  foresee(quantity: number, begunAt = performance.now(), follows?: string): () => number {
    this.handover.noteOrder();
    this.#flight.begin();
    // No book tells anything of it yet.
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

  /** So many units of what was foreseen are not placed after all. */
  missForeseen(quantity: number): void {
    this.#flight.fulfil(quantity);
    this.#landing.awaitBooks();
    this.settle();
  }

  /** When the oldest of the entries was decided that have not left yet, also of those that are only foreseen. */
  get queuedSince(): number | undefined {
    const queued = this.#flight.orders.filter(
      ({ state, isExit, isSafeExit }) => state === 'queued' && !isExit && !isSafeExit,
    );
    return queued.length > 0 ? Math.min(...queued.map(({ begunAt }) => begunAt)) : undefined;
  }

  /**
   * Everything is being exited. What was to open something and has not left never does, also what was only foreseen; what
   * has left is to open nothing any more. Answers whether an order is called off by that.
   */
  callOffEntries(): boolean {
    const foreseen = this.#flight.forgetForeseen();
    const due = this.#callOffUnanswered(({ isExit, isSafeExit }) => !isExit && !isSafeExit);
    this.day.noteExitOfAll();
    if (this.entriesInFlight > 0) this.goal.noteLeftOver();
    this.settle();
    return due.some((order) => !foreseen.includes(order));
  }

  /** The same for what one rule was to open, when its exit is decided. Answers the units that never leave. */
  callOffEntriesOf(rule: string): number {
    const inFlight = this.inFlight();
    this.#callOffUnanswered((order) => order.rule === rule);
    this.day.noteExitOf(rule);
    this.settle();
    return inFlight - this.inFlight();
  }

  /** Nobody wants an exit any more: what of it waits to be sent, also once more, never leaves. */
  callOffExit(exitId: string): void {
    this.#callOffUnanswered((order) => order.exitId === exitId);
    this.settle();
  }

  /** Whether so many units were opened in part by orders that an exit of everything had found open. */
  isLeftOver(held: number): boolean {
    const { leftOverSince } = this.goal;
    return leftOverSince !== undefined && held > this.day.enteredSince(leftOverSince);
  }

  /**
   * Somebody else has traded on this side. Of all units that the story lacks, those that none of the known orders has
   * filled are in flight as well until it shows them: they would pass for fills of these orders.
   */
  addOutside(unshown: number): void {
    const units = this.#flight.unexplained(unshown);
    if (units <= 0) return;
    this.#flight.begin();
    this.#flight.joinOutside(units);
    this.#landing.countedAt = performance.now();
    this.#landing.awaitBooks();
  }

  /** Takes off what a rejection or a cancellation has left of an order. */
  takeOff(report: OrderReport, by?: EndedBy): void {
    const order = this.#reported(report);
    if (order) order.endedBy ??= by;
    if (order?.endedAt && !order.isExit) this.#landing.leftOpen.units -= report.unfilled;
    if (order && this.#resting.has(order)) this.#resting.takeOff(order, report.unfilled, report.quantity);
    else if (order) {
      const units = Math.min(order.open, report.unfilled);
      // Fills of those that rest have passed for its own.
      if (order.isTakenForFilled) this.#resting.fill(units);
      this.#flight.reduce(order, units);
      this.#flight.turn(order, 'over');
    }
    this.settle();
  }

  /**
   * Counts an exit that rests at the broker and may fill at any moment, such as a stop order whose price has been passed.
   * One that is known already may have been changed.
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

  /** The units of exits that rest at the broker, less the stop orders: those give way to an exit. */
  get restingExits(): number {
    return this.resting() - this.restingStops.units;
  }

  /** Answers whether all that rest are known by their ids now, or are not open any more. */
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
   * They rest no more, and the story shows what they have filled. Until now that may have passed for the fills of newer
   * orders: those are in flight again then. `unfilled` is absent where the broker does not tell.
   */
  endResting(orders: readonly { id: string; unfilled?: number }[]): void {
    const ended: TrackedOrder[] = [];
    const left = this.resting();
    for (const { id, unfilled } of orders) {
      const order = this.#resting.find(id);
      if (order && unfilled !== undefined) this.#resting.takeOff(order, unfilled);
      // The broker may never have had one without an answer: only what the story has gained is filled.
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

  /** Whether an order in the broker's book may be one of those in flight. Not all are known by their ids yet. */
  mayBeInFlight({ id, quantity }: OpenOrder): boolean {
    const isMeant = (order: TrackedOrder) => (order.id ? order.id === id : order.open === quantity);
    return this.inFlight() > 0 && this.#flight.orders.some(isMeant);
  }

  /**
   * How many units the broker has open of orders that pass for filled, because somebody else has traded. Some answers name
   * no order: then one of its size stands for it.
   */
  mistakenIn(open: readonly OpenOrder[]): number {
    const isMeant = (order: TrackedOrder, { id, quantity }: OpenOrder) =>
      order.id ? id === order.id : order.id === '' && quantity === order.open;
    const own = open.filter((listed) => this.#flight.orders.some((order) => isMeant(order, listed)));
    return own.reduce((sum, { unfilled }) => sum + unfilled, 0) - (this.inFlight() - this.waitingExits);
  }

  /** The same for a single exit whose flight has ended. */
  isMistaken({ id }: Pick<OrderReport, 'id'>): boolean {
    const order = this.day.hasPlaced(id) ? this.day.find(id) : undefined;
    const isExit = order?.isExit && !order.isAtOwnPrice && order.endedAt !== undefined;
    return isExit === true && !this.restingIds.includes(id);
  }

  /** So many units that have passed for fills were somebody else's. */
  disown(units: number): void {
    this.#flight.disown(Math.max(0, units));
  }

  /**
   * The units of entries that the broker has open, but that have waited too long to be in flight, or pass for filled. The
   * book may know of a fill that the story lacks.
   */
  restingEntriesIn(open: readonly OpenOrder[]): number {
    const others = open.filter((order) => !this.mayBeInFlight(order));
    const listed = others.reduce((sum, { unfilled }) => sum + unfilled, 0);
    const { units, shown } = this.#landing.leftOpen;
    const gained = (this.books.shown() ?? 0) - shown;
    return Math.max(listed + Math.max(0, this.mistakenIn(open)), units - gained);
  }

  /** Of what is in flight: exits that wait for their occasion, and close nothing yet. */
  get waitingExits(): number {
    return this.#flight.unitsOf(({ awaitsOccasion }) => awaitsOccasion);
  }

  /** Of what is in flight: copies that are yet to be placed. */
  get announcedInFlight(): number {
    return this.#flight.unitsOf(({ isAnnounced }) => isAnnounced);
  }

  /** The units that may still come to nothing. Of the others only the story does not know yet that they are traded. */
  get doubtfulInFlight(): number {
    return this.#flight.unitsOf((order) => !isTraded(this.books, order));
  }

  /** The units that are surely traded, though the story does not show them yet. */
  get tradedInFlight(): number {
    const traded = openUnits(this.#flight.orders.filter((order) => isTraded(this.books, order)));
    return Math.min(traded, this.inFlight() - this.doubtfulInFlight);
  }

  /** The same of exits that have rested. */
  get tradedAtRest(): number {
    const traded = this.#resting.orders.filter((order) => isTraded(this.books, order));
    return Math.min(openUnits(traded), this.resting());
  }

  /** The same of what was ordered before a moment of the page's clock, also by the last page. */
  unshownBefore(moment: number): number {
    const isOther = (order: TrackedOrder) => order.begunAt >= moment || !isTraded(this.books, order);
    return Math.max(0, this.inFlight() - openUnits(this.#flight.orders.filter(isOther)));
  }

  /** Whether an exit that rests may still fill, and has not done so already. */
  get isAnyWaiting(): boolean {
    return this.#resting.orders.some((order) => !isTraded(this.books, order));
  }

  /** Whether the broker lists one as open that is no stop order. A fill of these may have passed for its own. */
  get isAnyExitListed(): boolean {
    return this.#resting.orders.some(({ id, isStop }) => !isStop && id && this.books.stateOf(id)?.isOpen);
  }

  get entriesInFlight(): number {
    return this.#flight.unitsOf(({ isExit, state }) => !isExit && state !== 'outside');
  }

  /** What the trader has ordered himself, to close or to open: no level has, and no rule. */
  get byHandInFlight(): number {
    return this.#flight.unitsOf(
      ({ exitId, rule, state }) => exitId === undefined && rule === undefined && state !== 'outside',
    );
  }

  /** What somebody else has traded, and the story does not show yet. */
  get outsideInFlight(): number {
    return this.#flight.unitsOf(({ state }) => state === 'outside');
  }

  /** Answers whether any of the exits that the broker has at this moment, or is getting, may still fill. */
  watchSent(): () => boolean {
    this.inFlight();
    const sent = this.#flight.orders.filter((order) => order.isExit && hasLeft(order));
    // A part that has not left keeps the flight from ending.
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

  /** Of these: what has not been sent yet, because the account takes only so many orders a second. */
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

  /** What has become of an exit's orders, in units. What is missing there was refused. */
  outcomeOf(exitId: string): ExitOutcome {
    return this.#outcomeOf((order) => order.exitId === exitId);
  }

  /** In units. Exits by hand have no name. */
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
      // On paper it has passed for filled until it was refused.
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
    // What the story has gained until now is none of its fill.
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

  /** Answers those that had not left. */
  #callOffUnanswered(isMeant: (order: TrackedOrder) => boolean): TrackedOrder[] {
    // On paper an order passes for filled, and is in flight no more, before it is answered.
    const orders = new Set([...this.#flight.orders, ...this.day.newestFirst]);
    const unanswered = [...orders].filter((order) => order.id === undefined && isMeant(order));
    const due = unanswered.filter(({ state }) => state === 'queued');
    for (const order of due) this.#callOff(order);
    // One that is being sent at this moment is not sent again, should it be refused.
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
   * A stream may tell of an order before its answer has told the id, and some answers never do: then one of its size that
   * has left stands for it. A cancellation may be that of an earlier order without an id, whose flight has ended.
   */
  #reported({ id, quantity, state }: OrderReport): TrackedOrder | undefined {
    const isWhole = (order: TrackedOrder) => !cannotFill(order) && order.open === quantity;
    const known = this.day.find(id);
    // Before the ids were known, the report of another order of its size was taken off it. Its own goes to that one.
    if (known)
      return known.open < known.quantity && !known.endedAt ? this.#flight.orders.find(isWhole) : known;
    const isOlder = (order: TrackedOrder) => order.id === '' && order.endedAt && isWhole(order);
    if (state === 'cancelled' && this.day.newestFirst.some(isOlder)) return undefined;
    return this.#flight.orders.find((order) => !order.id && isWhole(order));
  }
}
