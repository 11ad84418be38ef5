/** Milliseconds after the last answer: when the books are read, and when a sum ends without them. */
const READ_AFTER = 4000;
const END_AFTER = 10_000;

/** An order of the sum's side and option that stands open in its broker's book. */
export interface OpenOrder {
  id: string;
  quantity: number;
  unfilled: number;
  /** A stop order whose price has been passed. */
  isStop?: boolean;
}

/** What a sum knows of its account. */
interface SumBooks {
  /** All that the story shows of this option and side; nothing for an account without a story. */
  shown(): number | undefined;
  /** Nothing when the broker does not tell. */
  readOpenOrders(): Promise<OpenOrder[] | undefined>;
  /** Answers whether the story is that of a new reading now. */
  read(): Promise<boolean>;
}

/** An order as its broker's stream tells of it. */
interface OrderReport {
  id: string;
  quantity: number;
  unfilled: number;
  state?: string;
}

/** What its sender tells the sum of an order. */
export interface CountedOrder {
  /** It is being sent, and may fill from now on. */
  leaves(): void;
  /** The broker has taken it, or may have; the id is empty where the answer names none. */
  answered(id: string): void;
  /** It is sent for less. */
  cutTo(quantity: number): void;
  /** It was refused, or is not sent after all. */
  drop(): void;
  /** It is decided anew, and counted anew then. */
  takeBack(): void;
}

/** In units. */
export interface ExitOutcome {
  closed: number;
  /** Open at the broker, for it has waited too long to be on its way. */
  resting: number;
  leaving: number;
}

interface OrderTerms {
  quantity: number;
  isExit?: boolean;
  /** Of an exit that is followed by name. */
  exitId?: string;
  /** It takes the place of an order that has failed, and is as old as that one. */
  isRetry?: boolean;
  /** It has been counted already, by `foresee`. */
  isForeseen?: boolean;
  /** An exit that waits for its occasion, and closes nothing yet. */
  isWaiting?: boolean;
  /** It has not left, so nothing that the story gains can be its fill. */
  isQueued?: boolean;
  /** It waits for the trader's own price, so it is on its way only until it is answered. */
  isResting?: boolean;
}

interface Entry extends OrderTerms {
  /** The quantity less what will never be filled. */
  open: number;
  /** Absent until the answer. */
  id?: string;
  isStop?: boolean;
  /** Somebody else's trades, which the story does not show yet. */
  isOutside?: boolean;
  /** When it began to count, and when it ceased to, on the page's clock. */
  begunAt: number;
  endedAt?: number;
  /** Of an exit that rests, or has rested: what is not open any more because it has filled. */
  filled?: number;
  /** It has rested, and what it has left unfilled is taken off. */
  isOver?: boolean;
}

const fill = (entry: Entry, units: number): void => {
  entry.open -= units;
  entry.filled = (entry.filled ?? 0) + units;
};

/**
 * The orders of one account on one side of one option, from their decision until its story shows them. An exit that
 * rests at the broker by then is kept apart: it is not on its way any more, but closes what it may still fill.
 */
export class OrderSum {
  readonly #day: Entry[] = [];
  #counting: Entry[] = [];
  #resting: Entry[] = [];
  /** All that have rested without being ordered here. */
  readonly #takenIn: Entry[] = [];
  #foreseen: Entry[] = [];
  /** Of the orders that count: their open units, those that have not left, and how many have no answer yet. */
  #ordered = 0;
  #queued = 0;
  #unanswered = 0;
  #shownBefore: number | undefined;
  /** The units of entries that the broker had open when they ceased to count, and what the story showed then. */
  #leftOpen = { units: 0, shown: 0 };
  /** What the story shows once all exits have been filled. */
  #shownAfterExit = 0;
  /** What it showed when an exit was found to have turned the position round. */
  #shownAtTurn: number | undefined;
  #salesCalledOffAt = Number.NEGATIVE_INFINITY;
  #stopWaiting: (() => void) | undefined;
  #listeners: ((isKnown: boolean) => void)[] = [];
  /** Each is told when fewer units are left than that. */
  #lessListeners: { units: number; tell: () => void }[] = [];
  /** When the last answer came, on the page's clock. */
  #answeredAt = 0;
  /** The order just taken back to be counted anew. What replaces it, an exit or an entry like it, keeps its age. */
  #recounted: Pick<Entry, 'isExit' | 'begunAt'> | undefined;

  constructor(private readonly books: SumBooks) {}

  /** In units. The sum ends when it finds nothing left, so that no later fill is taken for one of its own. */
  left(): number {
    if (this.#counting.length === 0) return 0;
    this.#passByQueue();
    const ordered = this.#ordered;
    const growth = this.#growth;
    if (ordered > 0 && ordered > growth) return ordered - growth;
    this.#end(true);
    return 0;
  }

  /** The units of exits that wait at the broker for their price. What fills goes to the orders on their way first. */
  resting(): number {
    if (this.#resting.length === 0) return 0;
    const filled = Math.max(0, this.#growth - this.#ordered);
    const units = this.#resting.reduce((sum, { open }) => sum + open, 0) - filled;
    if (units <= 0) this.#resting = [];
    return Math.max(0, units);
  }

  /**
   * Takes an order in that may fill at any moment, such as a stop order whose price has been passed. One that rests
   * already may have been changed.
   */
  rest({ id, quantity, unfilled, isStop }: OpenOrder): void {
    const known = this.#resting.find((entry) => entry.id === id);
    if (known) {
      known.open = Math.max(0, known.open + quantity - known.quantity);
      known.quantity = quantity;
      return;
    }
    if (this.#counting.some((entry) => entry.id === id)) return;
    if (this.left() === 0) this.#startAnew();
    const now = performance.now();
    const terms = { id, quantity, isStop, isExit: true };
    const entry: Entry = { ...terms, open: unfilled, begunAt: now, endedAt: now };
    this.#resting.push(entry);
    this.#takenIn.push(entry);
  }

  get restingIds(): string[] {
    return this.#resting.flatMap(({ id }) => id ?? []);
  }

  /** Of what rests: the stop orders. */
  get restingStops(): { ids: string[]; units: number } {
    const stops = this.#resting.filter(({ isStop }) => isStop);
    const units = stops.reduce((sum, { open }) => sum + open, 0);
    return { ids: stops.flatMap(({ id }) => id ?? []), units: Math.min(units, this.resting()) };
  }

  /**
   * Some answers name no order: then one of its size in the broker's book is meant. Answers whether all that rest are
   * known by now, or are not open any more.
   */
  async nameResting(): Promise<boolean> {
    const unnamed = this.#resting.filter(({ id }) => !id);
    if (unnamed.length === 0) return true;
    const open = await this.books.readOpenOrders();
    const listed = open?.filter(({ id }) => !this.restingIds.includes(id) && !this.hasPlaced(id)) ?? [];
    for (const entry of unnamed) {
      const place = listed.findIndex(({ quantity }) => quantity === entry.quantity);
      if (place >= 0) entry.id = listed.splice(place, 1)[0]?.id;
    }
    return open !== undefined;
  }

  forgetResting(ids: readonly string[]): void {
    this.#resting = this.#resting.filter(({ id = '' }) => !ids.includes(id));
  }

  /**
   * They are over, and the story shows what they have filled. Until now that may have passed for the fills of newer
   * orders: those count again then. `unfilled` is absent where the broker does not tell.
   */
  endResting(orders: readonly { id: string; unfilled?: number }[]): void {
    const ended: Entry[] = [];
    for (const { id, unfilled } of orders) {
      const entry = this.#resting.find((resting) => resting.id === id);
      if (entry && unfilled !== undefined) this.#takeOffResting(entry, unfilled);
      if (entry?.isOver) ended.push(entry);
    }
    this.forgetResting(orders.map(({ id }) => id));
    if (this.#shownBefore === undefined) return;
    this.#shownBefore += ended.reduce((sum, { open }) => sum + open, 0);
    const mistaken = -this.#growth;
    if (mistaken <= 0) return;
    this.#shownBefore -= mistaken;
    this.#countAgain(mistaken, ended);
  }

  add(terms: OrderTerms): CountedOrder {
    const { quantity, isExit, isForeseen, isRetry, isWaiting, isQueued, isResting } = terms;
    const left = this.left();
    if (left === 0) this.#startAnew();
    const goalBefore = this.#shownAfterExit;
    if (isExit) this.#shownAfterExit = Math.max(goalBefore, (this.books.shown() ?? 0) + left + quantity);
    const foreseenAt = isForeseen ? this.#fulfil(quantity) : undefined;
    const recountedSince = this.#recounted?.isExit === isExit ? this.#recounted?.begunAt : undefined;
    const replaced = isRetry ? this.#day.findLast((entry) => entry.open < entry.quantity) : undefined;
    const begunAt = isRetry ? (replaced?.begunAt ?? 0) : (recountedSince ?? foreseenAt ?? performance.now());
    const state = { isWaiting, isQueued, isResting, begunAt };
    // What takes the place of an order that has failed goes on with the same exit.
    const exitId = replaced?.exitId ?? terms.exitId;
    const entry: Entry = { quantity, isExit, exitId, open: quantity, ...state };
    this.#day.push(entry);
    this.#counting.push(entry);
    this.#ordered += quantity;
    if (entry.isQueued) this.#queued += quantity;
    this.#unanswered += 1;
    // They wait for what was on its way before.
    for (const listener of this.#lessListeners) listener.units += quantity;
    this.#stopWaiting?.();
    const drop = () => {
      this.#reduce(entry, entry.open);
      this.#answer(entry, '');
    };
    return {
      leaves: () => this.#leave(entry),
      answered: (id) => this.#answer(entry, id),
      cutTo: (units) => {
        this.#reduce(entry, entry.open - units);
        entry.quantity = units;
      },
      drop,
      takeBack: () => {
        if (isExit) this.#shownAfterExit = Math.max(goalBefore, this.#shownAfterExit - quantity);
        this.#recounted = entry;
        queueMicrotask(() => {
          this.#recounted = undefined;
        });
        drop();
      },
    };
  }

  /**
   * Counts an order that is yet to follow another one, until it is placed. Answers what calls it off, and tells then how
   * much of it was not placed.
   */
  foresee(quantity: number): () => number {
    if (this.left() === 0) this.#startAnew();
    const entry: Entry = { quantity, isQueued: true, open: quantity, begunAt: performance.now() };
    this.#counting.push(entry);
    this.#foreseen.push(entry);
    this.#ordered += quantity;
    this.#queued += quantity;
    // No book tells anything of it yet.
    this.#unanswered += 1;
    this.#stopWaiting?.();
    return () => {
      const missing = entry.open;
      this.#reduce(entry, missing);
      if (missing > 0) this.#answer(entry, '');
      this.settle();
      return missing;
    };
  }

  /**
   * Somebody else has traded on this side. Of all units that the story lacks, those that are none of its own orders' count
   * as well until it shows them: they would pass for fills of its orders.
   */
  countOutside(unshown: number, unfilledOf: (id: string) => number | undefined): void {
    const left = this.left();
    const openOf = ({ id, open }: Entry) => Math.min(open, (id ? unfilledOf(id) : undefined) ?? open);
    const stillOpen = this.#counting.reduce((sum, entry) => sum + openOf(entry), 0);
    const units = unshown + stillOpen - left;
    if (units <= 0) return;
    if (left === 0) this.#startAnew();
    this.#counting.push({ quantity: units, open: units, id: 'outside', isOutside: true, begunAt: 0 });
    this.#ordered += units;
    this.#awaitBooks();
  }

  /** Nothing is to follow the orders that have been decided by now. */
  callOffSales(): void {
    this.#salesCalledOffAt = performance.now();
  }

  /** The same for what was foreseen on this side. */
  callOffForeseen(): void {
    for (const entry of this.#foreseen.splice(0)) {
      this.#reduce(entry, entry.open);
      this.#answer(entry, '');
    }
    this.settle();
  }

  /** Whether the sale that is to follow the reported order has been called off. */
  isSaleCalledOff(report: OrderReport): boolean {
    const decidedAt = this.#reported(report)?.begunAt ?? 0;
    return decidedAt <= this.#salesCalledOffAt;
  }

  /** An exit that the account would have taken, had it taken orders at all. */
  missExit(quantity: number): void {
    this.#shownAfterExit = (this.books.shown() ?? 0) + quantity;
  }

  /** A reconcile by hand has opened the position at the family again: from now on an automatic one may, too. */
  forgetExit(): void {
    this.#shownAfterExit = 0;
    this.#shownAtTurn = undefined;
  }

  noteTurn(): void {
    this.#shownAtTurn = this.books.shown();
  }

  /** Whether an exit has turned the position round, and nothing has been traded on this side since. */
  get hasTurned(): boolean {
    return this.#shownAtTurn !== undefined && this.#shownAtTurn === this.books.shown();
  }

  /** Takes off what a rejection or a cancellation has left of an order. */
  takeOff(report: OrderReport): void {
    const entry = this.#entryOf(report);
    if (entry?.endedAt && !entry.isExit) this.#leftOpen.units -= report.unfilled;
    if (entry && this.#resting.includes(entry)) this.#takeOffResting(entry, report.unfilled);
    else if (entry) this.#reduce(entry, Math.min(entry.open, report.unfilled));
    this.settle();
  }

  /** The same for one that rests. */
  takeOffResting(id: string, unfilled: number): void {
    const entry = this.#resting.find((resting) => resting.id === id);
    if (entry) this.#takeOffResting(entry, unfilled);
  }

  /** Tells whoever waits what the story shows by now. */
  settle(): void {
    const left = this.left();
    const isDue = ({ units }: { units: number }) => left < units;
    const due = this.#lessListeners.filter(isDue);
    this.#lessListeners = this.#lessListeners.filter((listener) => !isDue(listener));
    for (const { tell } of due) tell();
  }

  /**
   * Whether the reported order was marked as an exit; nothing for one that is not known here.
   */
  wasExit(report: OrderReport): boolean | undefined {
    const entry = this.#reported(report);
    return entry && entry.isExit === true;
  }

  /** What has become of an exit's orders, in units. What is missing there was refused. */
  outcomeOf(exitId: string): ExitOutcome {
    this.left();
    this.resting();
    const outcome = { closed: 0, resting: 0, leaving: 0 };
    for (const entry of this.#day.filter((order) => order.exitId === exitId)) {
      const isOver = entry.endedAt !== undefined;
      outcome.closed += Math.max(0, entry.filled ?? 0);
      outcome[this.#resting.includes(entry) ? 'resting' : isOver ? 'closed' : 'leaving'] += entry.open;
    }
    return outcome;
  }

  hasPlaced(id: string): boolean {
    return this.#day.some((entry) => entry.id === id);
  }

  /** Whether an order in the broker's book may be one of those on their way. Not all are known by their ids yet. */
  mayCount({ id, quantity }: OpenOrder): boolean {
    return (
      this.left() > 0 &&
      this.#counting.some((entry) => (entry.id ? entry.id === id : entry.open === quantity))
    );
  }

  /**
   * How many units more the broker has open of the orders on their way than are left of them. Some answers name no
   * order: then one of its size stands for it.
   */
  mistakenIn(open: readonly OpenOrder[]): number {
    const isMeant = (entry: Entry, { id, quantity }: OpenOrder) =>
      entry.id ? id === entry.id : entry.id === '' && quantity === entry.open;
    const own = open.filter((order) => this.#counting.some((entry) => isMeant(entry, order)));
    return own.reduce((sum, { unfilled }) => sum + unfilled, 0) - (this.left() - this.waiting);
  }

  /**
   * The units that the broker has open, but that have waited too long to be on their way, or pass for filled. The book
   * may know of a fill that the story lacks.
   */
  restedIn(open: readonly OpenOrder[]): number {
    const others = open.filter((order) => !this.mayCount(order));
    const listed = others.reduce((sum, { unfilled }) => sum + unfilled, 0);
    const { units, shown } = this.#leftOpen;
    return Math.max(listed + Math.max(0, this.mistakenIn(open)), units - ((this.books.shown() ?? 0) - shown));
  }

  /** So many units that have passed for fills were somebody else's. */
  disown(units: number): void {
    if (this.#shownBefore !== undefined) this.#shownBefore += Math.max(0, units);
  }

  /** Whether an order that the broker shows as open passes for filled: somebody else's trade has made up for it. */
  isMistaken({ id }: Pick<OrderReport, 'id'>): boolean {
    const entry = this.#day.find((each) => each.id === id);
    const isExit = entry?.isExit && !entry.isResting && entry.endedAt !== undefined;
    return isExit === true && !this.restingIds.includes(id);
  }

  /** Whether an exit has been refused or rejected, or still rests, and nothing else has made up for it. */
  get isExitUnfilled(): boolean {
    return (this.books.shown() ?? 0) < this.#shownAfterExit;
  }

  /** The units of exits that close nothing yet. */
  get waiting(): number {
    const units = this.#counting.reduce((sum, { isWaiting, open }) => sum + (isWaiting ? open : 0), 0);
    return Math.min(units, this.left());
  }

  /** The units on their way that are no exit's. */
  opening(): number {
    const left = this.left();
    const units = this.#counting.reduce(
      (sum, { isExit, isOutside, open }) => sum + (isExit || isOutside ? 0 : open),
      0,
    );
    return Math.min(left, units);
  }

  /** The units of all orders of the day that are no exits, with those that are foreseen. */
  get entered(): number {
    return [...this.#day, ...this.#foreseen].reduce((sum, { isExit, open }) => sum + (isExit ? 0 : open), 0);
  }

  /** The units of exits that have not left, or are not answered yet. */
  get unansweredExits(): number {
    return this.#counting
      .filter(({ isExit, id }) => isExit && id === undefined)
      .reduce((sum, { open }) => sum + open, 0);
  }

  get unfilledExits(): number {
    const exits = this.#counting.filter(({ isExit }) => isExit).reduce((sum, { open }) => sum + open, 0);
    return Math.min(exits, this.left());
  }

  /** The units of orders that are no exits and have been decided since that moment. */
  enteredSince(moment: number): number {
    return this.#decidedSince(moment, false);
  }

  exitedSince(moment: number): number {
    return this.#decidedSince(moment, true);
  }

  /** The orders that have counted at any time since that moment. */
  since(moment: number): readonly { open: number }[] {
    this.left();
    return this.#day.filter(({ endedAt }) => endedAt === undefined || endedAt >= moment);
  }

  get answeredAt(): number {
    return this.#answeredAt;
  }

  /** Settles at the end of the sum: to false when nobody knows what has become of its orders. */
  ended(): Promise<boolean> {
    if (this.left() === 0) return Promise.resolve(true);
    return new Promise((resolve) => this.#listeners.push(resolve));
  }

  /** Settles as soon as less is left than now, or nothing. */
  lessened(): Promise<void> {
    const units = this.left();
    if (units === 0) return Promise.resolve();
    return new Promise((tell) => this.#lessListeners.push({ units, tell }));
  }

  #decidedSince(moment: number, areExits: boolean): number {
    return this.#day.reduce(
      (sum, { isExit = false, begunAt, open }) => sum + (isExit === areExits && begunAt > moment ? open : 0),
      0,
    );
  }

  get #growth(): number {
    const before = this.#shownBefore;
    return before === undefined ? 0 : (this.books.shown() ?? before) - before;
  }

  /** Before it has left an order cannot fill: what the story gains then is that of other orders, or somebody else's. */
  #passByQueue(): void {
    if (this.#queued === 0) return;
    const units = this.#growth - (this.#ordered - this.#queued);
    if (units <= 0) return;
    this.#fillResting(units);
    this.#shownBefore = (this.#shownBefore ?? 0) + units;
  }

  #leave(entry: Entry): void {
    if (!entry.isQueued) return;
    this.#passByQueue();
    entry.isQueued = false;
    if (entry.endedAt === undefined) this.#queued -= entry.open;
  }

  #fillResting(units: number): void {
    let left = Math.max(0, units);
    for (const entry of this.#resting) {
      const filled = Math.min(entry.open, left);
      fill(entry, filled);
      left -= filled;
    }
  }

  /** With nothing on its way, what the story has grown by is what the resting exits have filled. */
  #startAnew(): void {
    if (this.resting() > 0) this.#fillResting(this.#growth);
    this.#shownBefore = this.books.shown();
  }

  /** An order that has been foreseen is there. Answers since when it has been counted as such. */
  #fulfil(quantity: number): number | undefined {
    if (this.#foreseen.length === 0) return undefined;
    const [{ begunAt }] = this.#foreseen as [Entry];
    let units = quantity;
    for (const entry of this.#foreseen) {
      const placed = Math.min(entry.open, units);
      this.#reduce(entry, placed);
      units -= placed;
      if (entry.open > 0) continue;
      entry.id = '';
      this.#unanswered -= 1;
    }
    this.#foreseen = this.#foreseen.filter(({ open }) => open > 0);
    return begunAt;
  }

  /** Where less is left of it, fills of the others have been taken for its own. */
  #takeOffResting(ended: Entry, unfilled: number): void {
    if (ended.isOver) return;
    ended.isOver = true;
    let left = unfilled;
    for (const entry of [ended, ...this.#resting.filter((other) => other !== ended)]) {
      const units = Math.min(entry.open, left);
      entry.open -= units;
      left -= units;
    }
  }

  /** The last orders that were taken for filled, up to so many units. */
  #countAgain(units: number, except: readonly Entry[]): void {
    const moment = performance.now() - END_AFTER;
    let left = units;
    for (const entry of this.#day.toReversed()) {
      const { endedAt = 0, open, id } = entry;
      if (left === 0 || open === 0 || endedAt < moment || except.includes(entry)) continue;
      if (this.#resting.includes(entry)) continue;
      entry.open = Math.min(open, left);
      Object.assign(entry, { endedAt: undefined, isQueued: false });
      left -= entry.open;
      this.#ordered += entry.open;
      if (id === undefined) this.#unanswered += 1;
      this.#counting.push(entry);
    }
    this.#awaitBooks();
  }

  /** Before its answer has told the id it is the last of that size that has left. */
  #reported({ id, quantity }: OrderReport): Entry | undefined {
    const mayBeMeant = (entry: Entry) =>
      !entry.id && !entry.isQueued && !entry.isWaiting && entry.open > 0 && entry.quantity === quantity;
    return this.#withId(id) ?? this.#day.findLast(mayBeMeant);
  }

  #reduce(entry: Entry, units: number): void {
    entry.open -= units;
    if (entry.endedAt !== undefined) return;
    this.#ordered -= units;
    if (entry.isQueued) this.#queued -= units;
  }

  /** Also an order that an earlier page has left: its end may be heard of late. */
  #withId(id: string): Entry | undefined {
    const isMeant = (entry: Entry) => entry.id === id;
    return this.#day.findLast(isMeant) ?? this.#takenIn.findLast(isMeant);
  }

  /**
   * A stream may tell of an order before its answer has told the id, and some answers never do: then one of its size
   * stands for it. A cancellation may be that of an earlier order without an id, which counts no more.
   */
  #entryOf({ id, quantity, state }: OrderReport): Entry | undefined {
    const isWhole = ({ open }: Entry) => open === quantity;
    const known = this.#withId(id);
    // Before the ids were known, the report of another order of its size was taken off it. Its own goes to that one.
    if (known) return known.open < known.quantity && !known.endedAt ? this.#counting.find(isWhole) : known;
    const mayBeOlder = this.#day.some((entry) => entry.id === '' && entry.endedAt && isWhole(entry));
    if (state === 'cancelled' && mayBeOlder) return undefined;
    return this.#counting.find((entry) => !entry.id && isWhole(entry));
  }

  #answer(entry: Entry, id: string): void {
    this.#leave(entry);
    const isCounting = entry.endedAt === undefined;
    if (isCounting && entry.id === undefined) this.#unanswered -= 1;
    entry.id = id;
    this.#answeredAt = performance.now();
    if (isCounting && entry.isResting) {
      this.#ordered -= entry.open;
      entry.endedAt = performance.now();
      this.#counting = this.#counting.filter((other) => other !== entry);
      if (this.#counting.length === 0) this.#end(true);
    }
    this.#awaitBooks();
  }

  #end(isKnown: boolean): void {
    const endedAt = performance.now();
    for (const entry of this.#counting.splice(0)) entry.endedAt = endedAt;
    if (this.#foreseen.length > 0) this.#foreseen = [];
    if (this.#shownBefore !== undefined) this.#shownBefore += this.#ordered;
    this.#ordered = 0;
    this.#queued = 0;
    this.#unanswered = 0;
    for (const listener of this.#listeners.splice(0)) listener(isKnown);
    for (const { tell } of this.#lessListeners.splice(0)) tell();
  }

  /** The exits among the orders on their way that the broker's book still shows as open. */
  #letRest(open: readonly OpenOrder[]): void {
    let unfilled = this.left();
    const listed = open.filter(({ id }) => !id || !this.restingIds.includes(id));
    for (const entry of this.#counting) {
      // Some brokers' answers name no order: then one of its size stands for it.
      const place = listed.findIndex(({ id, quantity }) =>
        entry.id ? id === entry.id : quantity === entry.quantity,
      );
      const [order] = entry.isExit && entry.open > 0 && place >= 0 ? listed.splice(place, 1) : [];
      if (!order) continue;
      entry.id = order.id;
      fill(entry, entry.open - Math.min(order.unfilled, unfilled));
      unfilled -= entry.open;
      this.#resting.push(entry);
    }
  }

  #awaitBooks(): void {
    if (this.#unanswered > 0 || this.#stopWaiting || this.left() === 0) return;
    let timer = setTimeout(async () => {
      if (this.left() === 0) return stop();
      timer = setTimeout(() => finish(false), END_AFTER - READ_AFTER);
      // In this order: what fills between the two readings is in the positions.
      const open = await this.books.readOpenOrders();
      const isRead = await this.books.read();
      if (!isRead || this.#stopWaiting !== stop) return;
      if (open) this.#letRest(open);
      finish(true);
    }, READ_AFTER);
    const stop = () => {
      clearTimeout(timer);
      this.#stopWaiting = undefined;
    };
    const finish = (isRead: boolean) => {
      stop();
      // Nobody knows of these, so they may still be open.
      if (!isRead)
        this.#letRest(
          this.#counting.map(({ id = '', quantity, open }) => ({ id, quantity, unfilled: open })),
        );
      this.#leftOpen = { units: this.opening(), shown: this.books.shown() ?? 0 };
      // Whatever is still unfilled counts no more.
      this.#ordered = 0;
      this.#shownBefore = this.books.shown();
      this.#end(isRead);
    };
    this.#stopWaiting = stop;
  }
}
