import { LATE_POSITIONS_MS } from '../../latePositions';
import type { DayOrders } from './dayOrders';
import type { Flight } from './flight';
import type { RestingExits } from './restingExits';
import { isTraded, type SideBooks } from './sideBooks';
import { fillOrder, type OpenOrder, type TrackedOrder } from './trackedOrder';

/** Milliseconds after the last answer: when the books are read, and when a flight ends without them. */
export const READ_AFTER = 4000;
const END_AFTER = 10_000;

/** One side's orders, and what they know. */
export interface SideParts {
  books: SideBooks;
  day: DayOrders;
  flight: Flight;
  resting: RestingExits;
}

/** Has the books read when an order has had the time to fill: they tell what has become of it. */
export class Landing {
  /** When an order or somebody else's trade was counted last, on the page's clock. */
  countedAt = Number.NEGATIVE_INFINITY;
  /** When the page went on with the orders of the last one. */
  takenUpAt = Number.NEGATIVE_INFINITY;
  /** The units of entries that the broker had open when their flight ended, and what the story showed then. */
  readonly leftOpen = { units: 0, shown: 0 };
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly side: SideParts) {}

  awaitBooks(readAfter = READ_AFTER): void {
    const { flight } = this.side;
    if (this.#timer || flight.isAnyUnanswered || flight.units === 0) return;
    this.#timer = setTimeout(() => void this.#readBooks(), readAfter);
  }

  /** Another order is on its way: the books are read for all of them. */
  putOff(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }

  /** Tells whoever waits what the story shows by now. */
  settle(): void {
    const { flight } = this.side;
    if (flight.mayBeBehind) this.awaitBooks();
    flight.settle();
  }

  /** Whether its broker has confirmed an order a while ago at most, but his order book lacks it, which may be late. */
  isUnlisted({ id, open, state, begunAt, answeredAt = begunAt }: TrackedOrder): boolean {
    if (!id || open === 0 || state === 'outside' || state === 'over') return false;
    return this.#isYoung(answeredAt, LATE_POSITIONS_MS.usual) && this.side.books.lacks?.(id) === true;
  }

  /**
   * So many units have been taken for filled that are not. Exits that the order book lists as open rest at the broker. The
   * others are the last orders that it does not know yet.
   */
  flyAgain(units: number): void {
    const { books, day, flight, resting } = this.side;
    const taken = day.newestFirst.filter(({ isTakenForFilled, open }) => isTakenForFilled && open > 0);
    const stateOf = ({ id }: TrackedOrder) => (id ? books.stateOf(id) : undefined);
    const listed = taken.filter((order) => stateOf(order)?.isOpen);
    const unknown = taken.filter((order) => !stateOf(order) && this.#isYoung(order.endedAt!, END_AFTER));
    let left = units;
    for (const order of [...listed, ...unknown]) {
      const open = Math.min(order.open, left, stateOf(order)?.unfilled ?? left);
      if (open === 0) continue;
      left -= open;
      order.isTakenForFilled = false;
      if (order.isExit && listed.includes(order)) {
        fillOrder(order, order.open - open);
        resting.add(order);
        continue;
      }
      if (order.state === 'queued') order.state = 'due';
      Object.assign(order, { open, endedAt: undefined });
      flight.join(order);
    }
    this.awaitBooks();
  }

  #isYoung(moment: number, time: number): boolean {
    return performance.now() < moment + time;
  }

  async #readBooks(): Promise<void> {
    const { books, flight } = this.side;
    this.putOff();
    if (flight.units === 0) return;
    const timer = setTimeout(() => this.#land(false), END_AFTER - READ_AFTER);
    this.#timer = timer;
    // In this order: what fills between the two readings is in the positions.
    const open = await books.readOpenOrders();
    // By this reading: a later one may list them, and this one was as old as that.
    const isAnyUnlisted = flight.orders.some((order) => this.isUnlisted(order));
    const isRead = await books.read();
    if (!isRead || this.#timer !== timer) return;
    // The positions may be as old as the order book, and lack its fill.
    if (isAnyUnlisted) {
      this.putOff();
      this.awaitBooks();
      return;
    }
    this.#keepResting(open ?? []);
    this.#land(true);
  }

  /** The flight ends, unless it is known that the positions alone are behind. */
  #land(isRead: boolean): void {
    const { books, flight, resting } = this.side;
    this.putOff();
    // The positions still lack what they have shown the last page: without that, its exits would be sent once more, or given
    // up. Where they list nothing of the option, the orders may not tell.
    const isBehind = flight.gained < 0 && (!isRead || !books.shown());
    if (isBehind && this.#isYoung(this.takenUpAt, LATE_POSITIONS_MS.busy)) {
      flight.land(flight.orders.filter((order) => resting.has(order)));
      this.settle();
      this.awaitBooks();
      return;
    }
    // All of it is traded, and only the positions lack it: without that, what he has closed would be closed once more.
    const isAllTraded = () => flight.unitsOf((order) => !isTraded(books, order)) === 0;
    if (!isRead && isAllTraded() && this.#isYoung(this.countedAt, LATE_POSITIONS_MS.busy)) {
      this.awaitBooks();
      return;
    }
    // Nobody knows of these, so they may still be open.
    const asOpen = ({ id = '', quantity, open }: TrackedOrder) => ({ id, quantity, unfilled: open });
    if (!isRead) this.#keepResting(flight.orders.map(asOpen));
    const units = flight.unitsOf(({ isExit, state }) => !isExit && state !== 'outside');
    Object.assign(this.leftOpen, { units, shown: books.shown() ?? 0 });
    flight.end(isRead, false);
  }

  /** The exits that the broker's book still shows as open: of those in flight, and of those taken for filled meanwhile. */
  #keepResting(open: readonly OpenOrder[]): void {
    const { day, flight, resting } = this.side;
    let unfilled = flight.units;
    const { ids } = resting;
    const listed = open.filter(({ id }) => !id || !ids.includes(id));
    const mistaken = day.newestFirst.filter(({ isTakenForFilled, id }) => isTakenForFilled && id);
    for (const order of [...flight.orders, ...mistaken]) {
      // Some brokers' answers name no order: then one of its size stands for it.
      const isMeant = ({ id, quantity }: OpenOrder) =>
        order.id ? id === order.id : quantity === order.quantity && !(id && day.hasPlaced(id));
      const place = order.isExit && order.open > 0 ? listed.findIndex(isMeant) : -1;
      const [found] = place >= 0 ? listed.splice(place, 1) : [];
      if (!found) continue;
      order.id = found.id;
      fillOrder(order, order.open - Math.min(found.unfilled, unfilled));
      unfilled -= order.open;
      order.isTakenForFilled = false;
      resting.add(order);
    }
    this.#noteUnfilled(unfilled);
  }

  /**
   * So many units in flight have neither filled nor rest. Where the order book does not tell of which orders, the oldest are
   * filled first.
   */
  #noteUnfilled(units: number): void {
    const { books, flight, resting } = this.side;
    const ended = flight.orders.filter((each) => !resting.has(each)).toReversed();
    const listed = ({ id }: TrackedOrder) => (id && books.stateOf(id)?.unfilled) || 0;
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
