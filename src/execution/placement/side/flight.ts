import type { RestingExits } from './restingExits';
import type { SideBooks } from './sideBooks';
import { cannotFill, openUnits, type TrackedOrder } from './trackedOrder';

/**
 * The orders of one side whose fills the story does not show yet.
 *
 * The story tells how much has been traded on a side today, but not by which orders. So two figures are compared: what has
 * been ordered, and what the story has gained since.
 */
export class Flight {
  #orders: TrackedOrder[] = [];
  /** The orders in flight that will follow others, and are not placed yet. */
  #foreseen: TrackedOrder[] = [];
  /** Sums, as every order asks for them: units ordered, units of these not sent yet, and orders without an answer. */
  #ordered = 0;
  #queued = 0;
  #unanswered = 0;
  /** What the story showed when the flight began. What it has gained since has filled. */
  #shownBefore: number | undefined;
  /** The story may show less than it has shown the last page. */
  #mayBeBehind = false;
  #listeners: ((isKnown: boolean) => void)[] = [];
  /** Each is told as soon as fewer than its `units` are in flight. */
  #lessListeners: { units: number; tell: () => void }[] = [];

  constructor(
    private readonly books: SideBooks,
    private readonly resting: RestingExits,
  ) {}

  get orders(): readonly TrackedOrder[] {
    return this.#orders;
  }

  /** Units in flight. When none are left the flight ends, so that no later fill is taken for one of its own. */
  get units(): number {
    if (this.#orders.length === 0) return 0;
    this.#passByQueue();
    const [ordered, filled] = [this.#ordered, this.gained];
    if ((ordered > 0 || this.#mayBeBehind) && ordered > filled) return ordered - filled;
    if (this.#mayBeBehind && this.books.shown() === undefined) return ordered;
    this.end(true);
    return 0;
  }

  /** What the story has gained since the flight began. */
  get gained(): number {
    const before = this.#shownBefore;
    return before === undefined ? 0 : (this.books.shown() ?? before) - before;
  }

  /** What the story showed before these orders. */
  get shownBefore(): number | undefined {
    return this.#shownBefore ?? this.books.shown();
  }

  get mayBeBehind(): boolean {
    return this.#mayBeBehind;
  }

  get foreseenUnits(): number {
    return openUnits(this.#foreseen);
  }

  /** Whether an order still has no answer, or has not even been placed. */
  get isAnyUnanswered(): boolean {
    return this.#unanswered > 0;
  }

  /** Units of exits that rest at the broker. A fill counts for the orders in flight first. */
  get unitsAtRest(): number {
    if (this.resting.isEmpty) return 0;
    const units = this.resting.units - Math.max(0, this.gained - this.#ordered);
    if (units <= 0) this.resting.clear();
    return Math.max(0, units);
  }

  /** How many of the units that the story lacks were filled by none of the known orders. */
  unexplained(unshown: number): number {
    const isTold = ({ state }: TrackedOrder) => state !== 'outside' && state !== 'over';
    const listedOf = ({ id, open }: TrackedOrder) =>
      (id ? this.books.stateOf(id)?.unfilled : undefined) ?? open;
    const inFlight = this.units;
    const sent = this.#orders.filter(isTold);
    const atRest = this.resting.orders.filter(isTold);
    const inBook = atRest.reduce((sum, order) => sum + listedOf(order), 0);
    // A fill counts for the oldest resting exit, whichever has filled. So only the sum over all of them is right.
    const stillOpen = sent.reduce(
      (sum, order) => sum + Math.min(order.open, listedOf(order)),
      Math.min(openUnits(atRest), inBook),
    );
    return unshown + stillOpen - inFlight - this.unitsAtRest;
  }

  unitsOf(isMeant: (order: TrackedOrder) => boolean | undefined): number {
    return Math.min(openUnits(this.#orders.filter(isMeant)), this.units);
  }

  /** To be called before orders join. Answers the units in flight. If there are none, a new flight begins. */
  begin(): number {
    const { units } = this;
    if (units > 0) return units;
    // With nothing in flight, the resting exits have filled what the story has gained.
    if (this.unitsAtRest > 0) this.resting.fill(this.gained);
    // Until the first story comes, what the last page has seen stays in force.
    this.#shownBefore = this.books.shown() ?? this.#shownBefore;
    return 0;
  }

  join(order: TrackedOrder): void {
    this.#orders.push(order);
    this.#ordered += order.open;
    if (cannotFill(order)) this.#queued += order.open;
    if (order.id === undefined) this.#unanswered += 1;
  }

  /** Notes the answer to an order. The id is empty where the answer names none. */
  answer(order: TrackedOrder, id: string): void {
    if (order.id === undefined && order.endedAt === undefined) this.#unanswered -= 1;
    order.id = id;
    order.answeredAt = performance.now();
  }

  /** Gives an order another state. An order that waits to be sent counts apart, as it cannot fill. */
  turn(order: TrackedOrder, state: TrackedOrder['state']): void {
    const isCounted = order.endedAt === undefined;
    if (isCounted && cannotFill(order)) this.#queued -= order.open;
    order.state = state;
    if (isCounted && cannotFill(order)) this.#queued += order.open;
  }

  /** Adds an order that will follow another one, and is not placed yet. */
  foresee(order: TrackedOrder): void {
    this.join(order);
    this.#foreseen.push(order);
  }

  /** Takes foreseen units out of the count: they are placed now, or never will be. Answers since when they counted. */
  fulfil(quantity: number): number | undefined {
    // What has been called off is counted no more.
    const due = this.#foreseen.filter(({ open }) => open > 0);
    let units = quantity;
    for (const order of due) {
      const placed = Math.min(order.open, units);
      this.reduce(order, placed);
      units -= placed;
      if (order.open > 0) continue;
      this.answer(order, '');
      this.turn(order, 'sent');
    }
    this.#foreseen = due.filter(({ open }) => open > 0);
    return due[0]?.begunAt;
  }

  /** Forgets the orders that are foreseen by now, as they never come. Answers them. */
  forgetForeseen(): readonly TrackedOrder[] {
    return this.#foreseen.splice(0);
  }

  /** Goes on with what the last page had in flight. `shown` is what its story showed before these orders. */
  takeUp(shown: number | undefined, orders: readonly TrackedOrder[]): void {
    this.#shownBefore = shown;
    this.#mayBeBehind = true;
    this.joinOutside(0);
    for (const order of orders) this.join(order);
  }

  /** Counts so many units that somebody else has traded. */
  joinOutside(units: number): void {
    this.join({ quantity: units, open: units, id: 'outside', state: 'outside', begunAt: 0 });
  }

  /** Takes so many units off an order, because they will never fill. */
  reduce(order: TrackedOrder, units: number): void {
    this.books.changed?.();
    order.open -= units;
    if (order.endedAt !== undefined) return;
    this.#ordered -= units;
    if (cannotFill(order)) this.#queued -= units;
  }

  /** These orders leave the flight, whatever becomes of them. */
  land(orders: readonly TrackedOrder[]): void {
    this.#orders = this.#orders.filter((order) => !orders.includes(order));
    for (const order of orders) {
      this.#ordered -= order.open;
      if (cannotFill(order)) this.#queued -= order.open;
      if (order.id === undefined) this.#unanswered -= 1;
      order.endedAt = performance.now();
    }
    if (this.#orders.length === 0) this.end(true);
  }

  /** Notes that so many units, which had passed for fills, were traded by none of these orders. */
  disown(units: number): void {
    if (this.#shownBefore !== undefined) this.#shownBefore += units;
  }

  /** Ends the flight. Its orders pass for filled, unless `Landing` has noted how much of each order is unfilled. */
  end(isKnown: boolean, areTakenForFilled = true): void {
    this.books.changed?.();
    const ordered = this.#ordered;
    const endedAt = performance.now();
    this.#mayBeBehind = false;
    for (const order of this.#orders.splice(0)) {
      Object.assign(order, { endedAt, isTakenForFilled: areTakenForFilled });
      if (areTakenForFilled) order.unfilled = undefined;
    }
    this.#foreseen = [];
    this.#ordered = 0;
    this.#queued = 0;
    this.#unanswered = 0;
    if (!areTakenForFilled) this.#shownBefore = this.books.shown();
    else if (this.#shownBefore !== undefined) this.#shownBefore += ordered;
    for (const listener of this.#listeners.splice(0)) listener(isKnown);
    for (const { tell } of this.#lessListeners.splice(0)) tell();
  }

  /** Settles when the flight ends: to false when nobody knows what has become of its orders. */
  ended(): Promise<boolean> {
    if (this.units === 0) return Promise.resolve(true);
    return new Promise((resolve) => this.#listeners.push(resolve));
  }

  /** Settles as soon as less is in flight than now, or nothing. */
  lessened(): Promise<void> {
    const { units } = this;
    if (units === 0) return Promise.resolve();
    return new Promise((tell) => this.#lessListeners.push({ units, tell }));
  }

  /** Whoever waits for less still waits for the orders that were in flight before so many units joined. */
  waitBeyond(units: number): void {
    for (const listener of this.#lessListeners) listener.units += units;
  }

  /** Tells whoever waits for less. */
  settle(): void {
    const inFlight = this.units;
    const isDue = ({ units }: { units: number }) => inFlight < units;
    const due = this.#lessListeners.filter(isDue);
    this.#lessListeners = this.#lessListeners.filter((listener) => !isDue(listener));
    for (const { tell } of due) tell();
  }

  /** An order cannot fill before it has left: what the story gains then is that of other orders, or somebody else's. */
  #passByQueue(): void {
    if (this.#queued === 0) return;
    const units = this.gained - (this.#ordered - this.#queued);
    if (units <= 0) return;
    this.resting.fill(units);
    this.#shownBefore = (this.#shownBefore ?? 0) + units;
  }
}
