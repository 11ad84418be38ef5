import { now } from '../../../model';
import { LATE_POSITIONS_MS } from '../../latePositions';
import { DayOrders } from './dayOrders';
import { ExitGoal } from './exitGoal';
import { RestingExits } from './restingExits';
import {
  fillOrder,
  type KeptOrder,
  type KeptSide,
  type OpenOrder,
  type OrderReport,
  type OrderTerms,
  openUnits,
  resizeOrder,
  type TrackedOrder,
} from './trackedOrder';

/** Milliseconds after the last answer: when the books are read, and when a flight ends without them. */
const READ_AFTER = 4000;
const END_AFTER = 10_000;

/** For so long after it was sent, an order of the last page that had no answer may still reach its broker. */
export const UNANSWERED_READ_AFTER = 8000;

/** What the orders of one side know of their account. */
interface SideBooks {
  /** All that the story shows of this option and side; nothing for an account without a story. */
  shown(): number | undefined;
  /** Nothing when the broker does not tell. */
  readOpenOrders(): Promise<OpenOrder[] | undefined>;
  /** Answers whether the story is that of a new reading now. */
  read(): Promise<boolean>;
  /** What the page's order book says of an order; nothing for one that it does not list. */
  stateOf(id: string): { unfilled: number; isOpen: boolean } | undefined;
  /** Whether there is an order book, and it does not list the order. */
  lacks?(id: string): boolean;
  /** Something has changed that the next page has to know. */
  changed?(): void;
}

/** What its sender tells of an order in flight. */
export interface CountedOrder {
  /** It is being sent, and may fill from now on. */
  leaves(): void;
  /** It was refused, and is to be sent again. */
  returns(): void;
  /** The broker has taken it, or may have; the id is empty where the answer names none. */
  answered(id: string): void;
  /** It is sent for less. */
  cutTo(quantity: number): void;
  /** It was refused, or is not sent after all. */
  drop(): void;
  /** It is decided anew, and counted anew then. */
  takeBack(): void;
  /** Whether everything has been exited before it has left. */
  isCalledOff(): boolean;
  /** Whether its broker has taken it and then ended it before all of it had filled. */
  isRejected(): boolean;
}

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
 * The story tells how much has been traded on a side today, but not by which orders. So two figures are compared: what has
 * been ordered, and what the story has gained since. An example, for the buys of an option that is sold short:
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
  readonly #resting = new RestingExits();
  #flying: TrackedOrder[] = [];
  /** Of what is in flight: orders that are yet to follow others. */
  #foreseen: TrackedOrder[] = [];
  /** Of what is in flight: the open units, those that have not left, and how many orders have no answer yet. */
  #ordered = 0;
  #queued = 0;
  #unanswered = 0;
  /** What the story showed when the flight began. What it has gained since has filled. */
  #shownBefore: number | undefined;
  /** The units of entries that the broker had open when their flight ended, and what the story showed then. */
  #leftOpen = { units: 0, shown: 0 };
  #stopWaiting: (() => void) | undefined;
  #listeners: ((isKnown: boolean) => void)[] = [];
  /** Each is told when fewer units are in flight than that. */
  #lessListeners: { units: number; tell: () => void }[] = [];
  /** When the last answer came, on the page's clock. */
  #answeredAt = 0;
  /** When an order or somebody else's trade was counted last. */
  #countedAt = Number.NEGATIVE_INFINITY;
  /** Whether the next page has to know what the story shows, and what it will show when the last page's orders have filled. */
  #isKept = false;
  #dueFromLeft = 0;
  #takenUpAt = Number.NEGATIVE_INFINITY;
  /** The story may show less than it has shown the last page. */
  #mayBeBehind = false;
  /** The order just taken back to be counted anew. What replaces it, an exit or an entry like it, is as old as that. */
  #recounted: Pick<TrackedOrder, 'isExit' | 'begunAt' | 'isCalledOff'> | undefined;

  constructor(private readonly books: SideBooks) {
    this.goal = new ExitGoal(() => books.shown());
  }

  /** In units. The flight ends when nothing is left of it, so that no later fill is taken for one of its own. */
  inFlight(): number {
    if (this.#flying.length === 0) return 0;
    this.#passByQueue();
    const [ordered, filled] = [this.#ordered, this.#gained];
    if ((ordered > 0 || this.#mayBeBehind) && ordered > filled) return ordered - filled;
    if (this.#mayBeBehind && this.books.shown() === undefined) return ordered;
    this.#endFlight(true);
    return 0;
  }

  /** The units of exits that rest at the broker. What fills goes to the orders in flight first. */
  resting(): number {
    if (this.#resting.isEmpty) return 0;
    const units = this.#resting.units - Math.max(0, this.#gained - this.#ordered);
    if (units <= 0) this.#resting.clear();
    return Math.max(0, units);
  }

  add(terms: OrderTerms): CountedOrder {
    const { quantity, isExit, isSafeExit, isForeseen, isRetry, awaitsOccasion, isQueued, isAtOwnPrice } =
      terms;
    this.#isKept = true;
    this.books.changed?.();
    const inFlight = this.inFlight();
    if (inFlight === 0) this.#beginFlight();
    // One that waits may take the place of what rests.
    const mayFillBefore = () => inFlight + (awaitsOccasion ? 0 : this.restingExits);
    const takeBackGoal = isExit ? this.goal.add(mayFillBefore(), quantity) : undefined;
    const foreseenAt = isForeseen ? this.#fulfil(quantity) : undefined;
    const recounted = this.#recounted?.isExit === isExit ? this.#recounted : undefined;
    const replaced = isRetry ? this.day.newestFirst.find(({ open, quantity }) => open < quantity) : undefined;
    const begunAt = isRetry
      ? (replaced?.begunAt ?? 0)
      : (recounted?.begunAt ?? foreseenAt ?? terms.decidedAt ?? performance.now());
    // What takes the place of an order that has failed goes on with the same exit.
    const exitId = replaced?.exitId ?? terms.exitId;
    const order: TrackedOrder = {
      quantity,
      isExit,
      isSafeExit,
      exitId,
      isOwed: replaced?.isOwed ?? terms.isOwed,
      awaitsOccasion,
      isQueued,
      isAtOwnPrice,
      ownPrice: terms.ownPrice,
      purpose: terms.purpose,
      rule: replaced?.rule ?? terms.rule,
      open: quantity,
      begunAt,
    };
    this.day.add(order);
    this.#flying.push(order);
    this.#countedAt = performance.now();
    this.#ordered += quantity;
    if (isQueued) this.#queued += quantity;
    this.#unanswered += 1;
    // They wait for what was in flight before.
    for (const listener of this.#lessListeners) listener.units += quantity;
    this.#stopWaiting?.();
    if (recounted?.isCalledOff) this.#callOff(order);
    const drop = () => {
      this.#reduce(order, order.open);
      this.#answer(order, '');
    };
    return {
      leaves: () => this.#leave(order),
      returns: () => {
        order.hasLeft = false;
        this.books.changed?.();
      },
      answered: (id) => this.#answer(order, id),
      cutTo: (units) => {
        this.#reduce(order, order.open - units);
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
      isCalledOff: () => order.isCalledOff === true,
      isRejected: () => order.isOver === true && order.open < order.quantity,
    };
  }

  /**
   * Counts an order that is yet to follow another one, until it is placed, and was decided with that. Answers what calls it
   * off, and tells then how much of it was not placed.
   */
  foresee(quantity: number, begunAt = performance.now()): () => number {
    this.#isKept = true;
    this.books.changed?.();
    if (this.inFlight() === 0) this.#beginFlight();
    const order: TrackedOrder = { quantity, isQueued: true, open: quantity, begunAt };
    this.#flying.push(order);
    this.#foreseen.push(order);
    this.#ordered += quantity;
    this.#queued += quantity;
    // No book tells anything of it yet.
    this.#unanswered += 1;
    this.#stopWaiting?.();
    return () => {
      const missing = order.open;
      this.#callOff(order);
      this.settle();
      return missing;
    };
  }

  /** So many units of what was foreseen are not placed after all. */
  missForeseen(quantity: number): void {
    this.#fulfil(quantity);
    this.#awaitBooks();
    this.settle();
  }

  /** When the oldest of the entries was decided that have not left yet, also of those that are only foreseen. */
  get queuedSince(): number | undefined {
    const queued = this.#flying.filter(
      ({ id, isQueued, isExit, isSafeExit }) => id === undefined && isQueued && !isExit && !isSafeExit,
    );
    return queued.length > 0 ? Math.min(...queued.map(({ begunAt }) => begunAt)) : undefined;
  }

  /**
   * Everything is being exited. What was to open something and has not left never does, also what was only foreseen; what
   * has left is to open nothing any more. Answers whether an order is called off by that.
   */
  callOffEntries(): boolean {
    const foreseen = this.#foreseen.splice(0);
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
    const units = this.#unexplained(unshown);
    if (units <= 0) return;
    const inFlight = this.inFlight();
    if (inFlight === 0) this.#beginFlight();
    this.#flying.push({ quantity: units, open: units, id: 'outside', isOutside: true, begunAt: 0 });
    this.#countedAt = performance.now();
    this.#ordered += units;
    this.#awaitBooks();
  }

  /** Takes off what a rejection or a cancellation has left of an order. */
  takeOff(report: OrderReport): void {
    const order = this.#reported(report);
    if (order) order.isTakenBack = report.isTakenBack && !order.isWithdrawn;
    if (order?.endedAt && !order.isExit) this.#leftOpen.units -= report.unfilled;
    if (order && this.#resting.has(order)) this.#resting.takeOff(order, report.unfilled, report.quantity);
    else if (order) {
      const units = Math.min(order.open, report.unfilled);
      // Fills of those that rest have passed for its own.
      if (order.isTakenForFilled) this.#resting.fill(units);
      this.#reduce(order, units);
      order.isOver = true;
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
    if (known || this.#flying.some((order) => order.id === id)) return;
    const placed = this.day.find(id);
    if (placed) placed.isTakenForFilled = false;
    if (this.inFlight() === 0) this.#beginFlight();
    const now = performance.now();
    const terms = { id, quantity, isStop, isExit: true };
    const order: TrackedOrder = { ...terms, open: unfilled, begunAt: now, endedAt: now };
    this.#resting.add(order);
    this.day.addFound(order);
  }

  get restingIds(): string[] {
    return this.#resting.ids;
  }

  /** What the next page has to know, should this one end now. */
  get kept(): KeptSide {
    if (!this.#isKept) return {};
    this.inFlight();
    this.resting();
    const { newest } = this.day;
    this.#isKept =
      this.#flying.length > 0 ||
      !this.#resting.isEmpty ||
      performance.now() - Math.max(newest?.endedAt ?? 0, this.#takenUpAt) < LATE_POSITIONS_MS.busy;
    if (!this.#isKept) return {};
    const keep = (order: TrackedOrder, isWorking?: true): KeptOrder => {
      const { quantity, open, isExit, isSafeExit, exitId, purpose, id, isStop, hasLeft, isOver } = order;
      const at = now() - (performance.now() - order.begunAt);
      const state = { id, open, isStop, hasLeft, isOver, isWorking };
      return { quantity, isExit, isSafeExit, exitId, purpose, ...state, at };
    };
    // One at the trader's own price is meant to wait.
    const isDue = ({ open, isOutside, isAtOwnPrice, hasLeft }: TrackedOrder) =>
      open > 0 && !isOutside && !(isAtOwnPrice && hasLeft);
    const orders = [
      ...this.#flying.filter(isDue).map((order) => keep(order)),
      ...this.#resting.orders.filter(isDue).map((order) => keep(order, true)),
    ];
    const outside = openUnits(this.#flying.filter(({ isOutside }) => isOutside));
    const before = this.#shownBefore ?? this.books.shown();
    return {
      shown: before === undefined ? undefined : before + outside,
      orders: orders.length > 0 ? orders : undefined,
    };
  }

  /** The broker has an order open that may be one of the last page's which had no answer. */
  identifyLeft({ id, quantity }: OpenOrder): void {
    const isMeant = (order: TrackedOrder) => order.id === '' && order.quantity === quantity;
    // Of several the oldest rests: it was still open as the others left. Where somebody else has closed the position since,
    // it passes for filled by now.
    const unnamed = this.#flying.find(isMeant) ?? this.day.newestFirst.find(isMeant);
    if (unnamed) unnamed.id = id;
  }

  /**
   * These have filled. The last page's orders that had no answer are among them, as far as the story lacks fills that no
   * known order explains.
   */
  identifyFilled(orders: readonly OpenOrder[], unshown: number): void {
    for (const order of orders) {
      const filled = order.quantity - order.unfilled;
      if (filled > 0 && filled <= this.#unexplained(unshown) && !this.day.hasPlaced(order.id))
        this.identifyLeft(order);
    }
  }

  /** The page's order book is there, and may tell of orders that have ended between the two pages. */
  settleLeft(): void {
    if (!this.#flying.some(({ begunAt, isOutside }) => isOutside || begunAt < this.#takenUpAt)) return;
    for (const order of this.#flying.filter(({ id, isOutside, isOver }) => id && !isOutside && !isOver)) {
      const state = this.books.stateOf(order.id!);
      if (!state || state.isOpen || state.unfilled === 0) continue;
      this.#reduce(order, Math.min(order.open, state.unfilled));
      order.isOver = true;
    }
    this.settle();
    if (this.inFlight() === 0) return;
    const dueAt = ({ id, begunAt }: TrackedOrder) => begunAt + (id ? READ_AFTER : UNANSWERED_READ_AFTER);
    const due = Math.max(...this.#flying.filter(({ isOutside }) => !isOutside).map(dueAt));
    this.#stopWaiting?.();
    this.#awaitBooks(Number.isFinite(due) ? Math.max(0, due - performance.now()) : READ_AFTER);
  }

  /** Whether the story shows the fills of all that the last page had sent. */
  get hasFilledLeft(): boolean {
    return (this.books.shown() ?? 0) >= this.#dueFromLeft;
  }

  /**
   * Goes on with what the last page had ordered. The story counts the whole day, so the two pages' can be compared: where
   * a broker is behind with the positions it shows less now, and what is missing is in flight as well.
   */
  takeUp({ shown, orders = [] }: KeptSide): void {
    const begunAt = performance.now();
    this.#isKept = true;
    this.#takenUpAt = begunAt;
    this.#dueFromLeft = (shown ?? 0) + orders.reduce((sum, { open }) => sum + open, 0);
    this.#shownBefore = shown;
    this.#mayBeBehind = true;
    this.#flying.push({ quantity: 0, open: 0, id: 'outside', isOutside: true, begunAt: 0 });
    for (const { isWorking, at, ...kept } of orders) {
      // One that had no answer is known by its size.
      const order: TrackedOrder = { ...kept, id: kept.id ?? '', begunAt: begunAt - (now() - at) };
      this.day.add(order);
      if (isWorking) {
        order.endedAt = begunAt;
        this.#resting.add(order);
        continue;
      }
      this.#flying.push(order);
      this.#ordered += order.open;
    }
    this.#awaitBooks();
  }

  /** The last page has seen so much. A broker may list nothing for once, and nothing would be owed any more. */
  expectShown(shown: number): void {
    if (this.#takenUpAt === Number.NEGATIVE_INFINITY) this.takeUp({ shown });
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

  /** From now on the program cancels them. */
  withdraw(ids: readonly string[]): void {
    for (const id of ids) Object.assign(this.day.find(id) ?? {}, { isWithdrawn: true });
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
      if (order?.isOver) ended.push(order);
    }
    this.forgetResting(orders.map(({ id }) => id));
    if (this.#shownBefore === undefined) return;
    this.#shownBefore += openUnits(ended);
    const mistaken = -this.#gained;
    if (mistaken <= 0) return;
    this.#shownBefore -= mistaken;
    this.#flyAgain(mistaken);
  }

  /** Whether an order in the broker's book may be one of those in flight. Not all are known by their ids yet. */
  mayBeInFlight({ id, quantity }: OpenOrder): boolean {
    const isMeant = (order: TrackedOrder) => (order.id ? order.id === id : order.open === quantity);
    return this.inFlight() > 0 && this.#flying.some(isMeant);
  }

  /**
   * How many units the broker has open of orders that pass for filled, because somebody else has traded. Some answers name
   * no order: then one of its size stands for it.
   */
  mistakenIn(open: readonly OpenOrder[]): number {
    const isMeant = (order: TrackedOrder, { id, quantity }: OpenOrder) =>
      order.id ? id === order.id : order.id === '' && quantity === order.open;
    const own = open.filter((listed) => this.#flying.some((order) => isMeant(order, listed)));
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
    if (this.#shownBefore !== undefined) this.#shownBefore += Math.max(0, units);
  }

  /**
   * The units of entries that the broker has open, but that have waited too long to be in flight, or pass for filled. The
   * book may know of a fill that the story lacks.
   */
  restingEntriesIn(open: readonly OpenOrder[]): number {
    const others = open.filter((order) => !this.mayBeInFlight(order));
    const listed = others.reduce((sum, { unfilled }) => sum + unfilled, 0);
    const { units, shown } = this.#leftOpen;
    const gained = (this.books.shown() ?? 0) - shown;
    return Math.max(listed + Math.max(0, this.mistakenIn(open)), units - gained);
  }

  /** Of what is in flight: exits that wait for their occasion, and close nothing yet. */
  get waitingExits(): number {
    return this.#unitsInFlight(({ awaitsOccasion }) => awaitsOccasion);
  }

  /** The units that may still come to nothing. Of the others only the story does not know yet that they are traded. */
  get doubtfulInFlight(): number {
    return this.#unitsInFlight((order) => !this.#isTraded(order));
  }

  /** The units that are surely traded, though the story does not show them yet. */
  get tradedInFlight(): number {
    const traded = openUnits(this.#flying.filter((order) => this.#isTraded(order)));
    return Math.min(traded, this.inFlight() - this.doubtfulInFlight);
  }

  /** The same of exits that have rested. */
  get tradedAtRest(): number {
    const traded = this.#resting.orders.filter((order) => this.#isTraded(order));
    return Math.min(openUnits(traded), this.resting());
  }

  /** The same of what was ordered before a moment of the page's clock, also by the last page. */
  unshownBefore(moment: number): number {
    const isOther = (order: TrackedOrder) => order.begunAt >= moment || !this.#isTraded(order);
    return Math.max(0, this.inFlight() - openUnits(this.#flying.filter(isOther)));
  }

  /** Whether an exit that rests may still fill, and has not done so already. */
  get isAnyWaiting(): boolean {
    return this.#resting.orders.some((order) => !this.#isTraded(order));
  }

  /** Whether the broker lists one as open that is no stop order. A fill of these may have passed for its own. */
  get isAnyExitListed(): boolean {
    return this.#resting.orders.some(({ id, isStop }) => !isStop && id && this.books.stateOf(id)?.isOpen);
  }

  get entriesInFlight(): number {
    return this.#unitsInFlight(({ isExit, isOutside }) => !isExit && !isOutside);
  }

  /** What somebody else has traded, and the story does not show yet. */
  get outsideInFlight(): number {
    return this.#unitsInFlight(({ isOutside }) => isOutside);
  }

  /** Answers whether any of the exits that the broker has at this moment, or is getting, may still fill. */
  watchSent(): () => boolean {
    this.inFlight();
    const sent = this.#flying.filter(({ isExit, hasLeft }) => isExit && hasLeft);
    // A part that has not left keeps the flight from ending.
    const isAnyUnshown = () =>
      openUnits(this.#flying.filter(({ hasLeft, isOutside }) => hasLeft || isOutside)) > this.#gained;
    return () =>
      this.inFlight() > 0 &&
      isAnyUnshown() &&
      sent.some(({ open, endedAt }) => open > 0 && endedAt === undefined);
  }

  /** The units of exits that have not left, or that the broker does not tell of yet. */
  get unansweredExits(): number {
    const isUntold = (order: TrackedOrder) => order.id === undefined || this.#isUnlisted(order);
    return openUnits(this.#flying.filter((order) => order.isExit && isUntold(order)));
  }

  /** Of these: what has not been sent yet, because the account takes only so many orders a second. */
  get unsentExits(): number {
    return openUnits(
      this.#flying.filter(
        ({ isExit, awaitsOccasion, hasLeft, id }) =>
          isExit && !awaitsOccasion && !hasLeft && id === undefined,
      ),
    );
  }

  /** The units of all entries of the day, with those that are foreseen. */
  get enteredToday(): number {
    return this.day.enteredSince(Number.NEGATIVE_INFINITY) + openUnits(this.#foreseen);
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
      else if (order.endedAt === undefined || !order.hasLeft) outcome.leaving += order.open;
      else outcome.closed += Math.max(0, order.open - (order.unfilled ?? 0));
    }
    return outcome;
  }

  /** Settles at the end of the flight: to false when nobody knows what has become of its orders. */
  ended(): Promise<boolean> {
    if (this.inFlight() === 0) return Promise.resolve(true);
    return new Promise((resolve) => this.#listeners.push(resolve));
  }

  /** Settles as soon as less is in flight than now, or nothing. */
  lessened(): Promise<void> {
    const units = this.inFlight();
    if (units === 0) return Promise.resolve();
    return new Promise((tell) => this.#lessListeners.push({ units, tell }));
  }

  /** Tells whoever waits what the story shows by now. */
  settle(): void {
    const inFlight = this.inFlight();
    if (this.#mayBeBehind) this.#awaitBooks();
    const isDue = ({ units }: { units: number }) => inFlight < units;
    const due = this.#lessListeners.filter(isDue);
    this.#lessListeners = this.#lessListeners.filter((listener) => !isDue(listener));
    for (const { tell } of due) tell();
  }

  get #gained(): number {
    const before = this.#shownBefore;
    return before === undefined ? 0 : (this.books.shown() ?? before) - before;
  }

  /** Whether its broker has confirmed it, but his order book lacks it, which may be late. */
  #isUnlisted({ id, open, isOutside, isOver }: TrackedOrder): boolean {
    if (!id || open === 0 || isOutside || isOver) return false;
    return performance.now() < this.#countedAt + LATE_POSITIONS_MS.usual && this.books.lacks?.(id) === true;
  }

  /** Whether nothing of it is open any more, and only the positions may lack what it has filled. */
  #isTraded({ id, isOutside, isOver }: TrackedOrder): boolean {
    if (isOutside || isOver) return true;
    const state = id ? this.books.stateOf(id) : undefined;
    return state !== undefined && !state.isOpen && state.unfilled === 0;
  }

  #unitsInFlight(isMeant: (order: TrackedOrder) => boolean | undefined): number {
    return Math.min(openUnits(this.#flying.filter(isMeant)), this.inFlight());
  }

  /** Of the units that the story lacks: those that none of the known orders has filled. */
  #unexplained(unshown: number): number {
    const openOf = ({ id, open, isOutside, isOver }: TrackedOrder) =>
      isOutside || isOver ? 0 : Math.min(open, (id ? this.books.stateOf(id)?.unfilled : undefined) ?? open);
    const inFlight = this.inFlight();
    const known = [...this.#flying, ...this.#resting.orders];
    const stillOpen = known.reduce((sum, order) => sum + openOf(order), 0);
    return unshown + stillOpen - inFlight - this.resting();
  }

  /** With nothing in flight, the resting exits have filled what the story has gained. */
  #beginFlight(): void {
    if (this.resting() > 0) this.#resting.fill(this.#gained);
    // Until the first story it is what the last page has seen.
    this.#shownBefore = this.books.shown() ?? this.#shownBefore;
  }

  #endFlight(isKnown: boolean, areTakenForFilled = true): void {
    this.books.changed?.();
    const endedAt = performance.now();
    this.#mayBeBehind = false;
    for (const order of this.#flying.splice(0)) {
      Object.assign(order, { endedAt, isTakenForFilled: areTakenForFilled });
      if (areTakenForFilled) order.unfilled = undefined;
    }
    if (this.#foreseen.length > 0) this.#foreseen = [];
    if (this.#shownBefore !== undefined) this.#shownBefore += this.#ordered;
    this.#ordered = 0;
    this.#queued = 0;
    this.#unanswered = 0;
    for (const listener of this.#listeners.splice(0)) listener(isKnown);
    for (const { tell } of this.#lessListeners.splice(0)) tell();
  }

  /** Before it has left an order cannot fill: what the story gains then is that of other orders, or somebody else's. */
  #passByQueue(): void {
    if (this.#queued === 0) return;
    const units = this.#gained - (this.#ordered - this.#queued);
    if (units <= 0) return;
    this.#resting.fill(units);
    this.#shownBefore = (this.#shownBefore ?? 0) + units;
  }

  #leave(order: TrackedOrder): void {
    order.hasLeft = true;
    this.books.changed?.();
    if (!order.isQueued) return;
    this.#passByQueue();
    order.isQueued = false;
    if (order.endedAt === undefined) this.#queued -= order.open;
  }

  #answer(order: TrackedOrder, id: string): void {
    this.#leave(order);
    const isFlying = order.endedAt === undefined;
    if (isFlying && order.id === undefined) this.#unanswered -= 1;
    order.id = id;
    this.#answeredAt = performance.now();
    if (isFlying && order.isAtOwnPrice) {
      this.#ordered -= order.open;
      order.endedAt = performance.now();
      this.#flying = this.#flying.filter((other) => other !== order);
      if (this.#flying.length === 0) this.#endFlight(true);
    }
    this.#awaitBooks();
  }

  #reduce(order: TrackedOrder, units: number): void {
    this.books.changed?.();
    order.open -= units;
    if (order.endedAt !== undefined) return;
    this.#ordered -= units;
    if (order.isQueued) this.#queued -= units;
  }

  /** Answers those that had not left. */
  #callOffUnanswered(isMeant: (order: TrackedOrder) => boolean): TrackedOrder[] {
    // On paper an order passes for filled, and is in flight no more, before it is answered.
    const orders = new Set([...this.#flying, ...this.day.newestFirst]);
    const unanswered = [...orders].filter((order) => order.id === undefined && isMeant(order));
    const due = unanswered.filter(({ isQueued }) => isQueued);
    for (const order of due) this.#callOff(order);
    // One that is being sent at this moment is not sent again, should it be refused.
    for (const order of unanswered) order.isCalledOff = true;
    return due;
  }

  #callOff(order: TrackedOrder): void {
    if (order.open === 0) return;
    order.isCalledOff = true;
    this.#reduce(order, order.open);
    this.#answer(order, '');
  }

  /** An order that has been foreseen is there. Answers since when it has been counted as such. */
  #fulfil(quantity: number): number | undefined {
    // What has been called off is counted no more.
    const due = this.#foreseen.filter(({ open }) => open > 0);
    let units = quantity;
    for (const order of due) {
      const placed = Math.min(order.open, units);
      this.#reduce(order, placed);
      units -= placed;
      if (order.open > 0) continue;
      order.id = '';
      this.#unanswered -= 1;
    }
    this.#foreseen = due.filter(({ open }) => open > 0);
    return due[0]?.begunAt;
  }

  /**
   * So many units have been taken for filled that are not. Exits that the order book lists as open rest at the broker. The
   * others are the last orders that it does not know yet.
   */
  #flyAgain(units: number): void {
    const moment = performance.now() - END_AFTER;
    const taken = this.day.newestFirst.filter(({ isTakenForFilled, open }) => isTakenForFilled && open > 0);
    const stateOf = ({ id }: TrackedOrder) => (id ? this.books.stateOf(id) : undefined);
    const listed = taken.filter((order) => stateOf(order)?.isOpen);
    const unknown = taken.filter((order) => !stateOf(order) && order.endedAt! > moment);
    let left = units;
    for (const order of [...listed, ...unknown]) {
      const open = Math.min(order.open, left, stateOf(order)?.unfilled ?? left);
      if (open === 0) continue;
      left -= open;
      order.isTakenForFilled = false;
      if (order.isExit && listed.includes(order)) {
        fillOrder(order, order.open - open);
        this.#resting.add(order);
        continue;
      }
      Object.assign(order, { open, endedAt: undefined, isQueued: false });
      this.#ordered += open;
      if (order.id === undefined) this.#unanswered += 1;
      this.#flying.push(order);
    }
    this.#awaitBooks();
  }

  /**
   * A stream may tell of an order before its answer has told the id, and some answers never do: then one of its size
   * stands for it. A cancellation may be that of an earlier order without an id, whose flight has ended.
   */
  #reported({ id, quantity, state }: OrderReport): TrackedOrder | undefined {
    const isWhole = ({ open }: TrackedOrder) => open === quantity;
    const known = this.day.find(id);
    // Before the ids were known, the report of another order of its size was taken off it. Its own goes to that one.
    if (known) return known.open < known.quantity && !known.endedAt ? this.#flying.find(isWhole) : known;
    const isOlder = (order: TrackedOrder) => order.id === '' && order.endedAt && isWhole(order);
    if (state === 'cancelled' && this.day.newestFirst.some(isOlder)) return undefined;
    return this.#flying.find((order) => !order.id && isWhole(order));
  }

  /** The books are read when an order has had the time to fill, and tell what has become of it. */
  #awaitBooks(readAfter = READ_AFTER): void {
    if (this.#unanswered > 0 || this.#stopWaiting || this.inFlight() === 0) return;
    let timer = setTimeout(async () => {
      if (this.inFlight() === 0) return stop();
      timer = setTimeout(() => finish(false), END_AFTER - READ_AFTER);
      // In this order: what fills between the two readings is in the positions.
      const open = await this.books.readOpenOrders();
      const isRead = await this.books.read();
      if (!isRead || this.#stopWaiting !== stop) return;
      // The positions may be as old as the order book, and lack its fill.
      if (this.#flying.some((order) => this.#isUnlisted(order))) {
        stop();
        this.#awaitBooks();
        return;
      }
      this.#keepResting(open ?? []);
      finish(true);
    }, readAfter);
    const stop = () => {
      clearTimeout(timer);
      this.#stopWaiting = undefined;
    };
    const finish = (isRead: boolean) => {
      stop();
      // The positions still lack what they have shown the last page: without that, its exits would be sent once more, or given
      // up. Where they list nothing of the option, the orders may not tell.
      const isBehind = this.#gained < 0 && (!isRead || !this.books.shown());
      if (isBehind && performance.now() < this.#takenUpAt + LATE_POSITIONS_MS.busy) {
        this.#landResting();
        this.#awaitBooks();
        return;
      }
      // All of it is traded, and only the positions lack it: without that, what he has closed would be closed once more.
      if (
        !isRead &&
        this.doubtfulInFlight === 0 &&
        performance.now() < this.#countedAt + LATE_POSITIONS_MS.busy
      ) {
        this.#awaitBooks();
        return;
      }
      // Nobody knows of these, so they may still be open.
      if (!isRead)
        this.#keepResting(
          this.#flying.map(({ id = '', quantity, open }) => ({ id, quantity, unfilled: open })),
        );
      this.#leftOpen = { units: this.entriesInFlight, shown: this.books.shown() ?? 0 };
      // Whatever is still unfilled counts no more.
      this.#ordered = 0;
      this.#shownBefore = this.books.shown();
      this.#endFlight(isRead, false);
    };
    this.#stopWaiting = stop;
  }

  /** The flight goes on without what rests by now. */
  #landResting(): void {
    const landed = this.#flying.filter((order) => this.#resting.has(order));
    this.#flying = this.#flying.filter((order) => !landed.includes(order));
    this.#ordered -= openUnits(landed);
    for (const order of landed) order.endedAt = performance.now();
    if (this.#flying.length === 0) this.#endFlight(true);
    this.settle();
  }

  /** The exits that the broker's book still shows as open: of those in flight, and of those taken for filled meanwhile. */
  #keepResting(open: readonly OpenOrder[]): void {
    let unfilled = this.inFlight();
    const listed = open.filter(({ id }) => !id || !this.restingIds.includes(id));
    const mistaken = this.day.newestFirst.filter(({ isTakenForFilled, id }) => isTakenForFilled && id);
    for (const order of [...this.#flying, ...mistaken]) {
      // Some brokers' answers name no order: then one of its size stands for it.
      const isMeant = ({ id, quantity }: OpenOrder) =>
        order.id ? id === order.id : quantity === order.quantity && !(id && this.day.hasPlaced(id));
      const place = order.isExit && order.open > 0 ? listed.findIndex(isMeant) : -1;
      const [found] = place >= 0 ? listed.splice(place, 1) : [];
      if (!found) continue;
      order.id = found.id;
      fillOrder(order, order.open - Math.min(found.unfilled, unfilled));
      unfilled -= order.open;
      order.isTakenForFilled = false;
      this.#resting.add(order);
    }
    this.#noteUnfilled(unfilled);
  }

  /**
   * So many units in flight have neither filled nor rest. Where the order book does not tell of which orders, the oldest are
   * filled first.
   */
  #noteUnfilled(units: number): void {
    const ended = this.#flying.filter((each) => !this.#resting.has(each)).toReversed();
    const listed = ({ id }: TrackedOrder) => (id && this.books.stateOf(id)?.unfilled) || 0;
    let left = units;
    // While the positions were behind it was noted already.
    for (const order of ended) order.unfilled = 0;
    const note = (order: TrackedOrder, most: number) => {
      const unfilled = Math.min(most, left);
      order.unfilled = (order.unfilled ?? 0) + unfilled;
      left -= unfilled;
    };
    for (const order of ended) note(order, Math.min(order.open, listed(order)));
    for (const order of ended) note(order, order.open - order.unfilled!);
  }
}
