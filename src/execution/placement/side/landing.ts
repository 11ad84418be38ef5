import { LATE_POSITIONS_MS } from '../../latePositions';
import type { DayOrders } from './dayOrders';
import type { Flight } from './flight';
import type { RestingExits } from './restingExits';
import { isTraded, type SideBooks } from './sideBooks';
import { fillOrder, type OpenOrder, type TrackedOrder } from './trackedOrder';

/** Milliseconds after the last answer: when the books are read, and when a flight ends without them. */
export const READ_AFTER = 4000;
const END_AFTER = 10_000;

/** The parts of `SideOrders` that work on the same orders. */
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

  /** Puts off the reading that is due, as another order is on its way: one reading tells of them all. */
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

  /** Whether a broker has confirmed an order lately that his order book lacks. The book may be late. */
  isUnlisted({ id, open, state, begunAt, answeredAt = begunAt }: TrackedOrder): boolean {
    if (!id || open === 0 || state === 'outside' || state === 'over') return false;
    return this.#isYoung(answeredAt, LATE_POSITIONS_MS.usual) && this.side.books.lacks?.(id) === true;
  }

  /**
   * So many units had passed for filled, and are not. Exits that the order book lists as open rest at the broker. Other
   * listed orders, and the latest ones, which the book does not know yet, are in flight again.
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
    // The order book is read first, so that what fills between the two readings is in the positions.
    const open = await books.readOpenOrders();
    // Judged by this reading alone: a later one may list the order, though the positions of this one were too old.
    const isAnyUnlisted = flight.orders.some((order) => this.isUnlisted(order));
    const isRead = await books.read();
    if (!isRead || this.#timer !== timer) return;
    // The positions may be as old as the order book, and lack the fill of an unlisted order.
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
    // The positions show less than the last page has seen. If the flight ended now, that page's exits would be sent
    // once more, or given up. A new reading settles this only where it lists the option.
    const isBehind = flight.gained < 0 && (!isRead || !books.shown());
    if (isBehind && this.#isYoung(this.takenUpAt, LATE_POSITIONS_MS.busy)) {
      flight.land(flight.orders.filter((order) => resting.has(order)));
      this.settle();
      this.awaitBooks();
      return;
    }
    // All is traded, and only the positions lack it. If the flight ended now, what is closed would be closed again.
    const isAllTraded = () => flight.unitsOf((order) => !isTraded(books, order)) === 0;
    if (!isRead && isAllTraded() && this.#isYoung(this.countedAt, LATE_POSITIONS_MS.busy)) {
      this.awaitBooks();
      return;
    }
    // Nobody knows what has become of these orders, so they may still be open.
    const asOpen = ({ id = '', quantity, open }: TrackedOrder) => ({ id, quantity, unfilled: open });
    if (!isRead) this.#keepResting(flight.orders.map(asOpen));
    const units = flight.unitsOf(({ isExit, state }) => !isExit && state !== 'outside');
    Object.assign(this.leftOpen, { units, shown: books.shown() ?? 0 });
    flight.end(isRead, false);
  }

  /** Lets the exits rest that the broker's book still shows as open, also those that passed for filled. */
  #keepResting(open: readonly OpenOrder[]): void {
    const { day, flight, resting } = this.side;
    let unfilled = flight.units;
    const { ids } = resting;
    const listed = open.filter(({ id }) => !id || !ids.includes(id));
    const mistaken = day.newestFirst.filter(({ isTakenForFilled, id }) => isTakenForFilled && id);
    for (const order of [...flight.orders, ...mistaken]) {
      // Some brokers' answers name no order: then a listed order of the same size stands for it.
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
   * Notes how much of each order has neither filled nor come to rest. Where the order book does not tell, the oldest
   * orders count as filled first.
   */
  #noteUnfilled(units: number): void {
    const { books, flight, resting } = this.side;
    const ended = flight.orders.filter((each) => !resting.has(each)).toReversed();
    const listed = ({ id }: TrackedOrder) => (id && books.stateOf(id)?.unfilled) || 0;
    let left = units;
    // An earlier reading may have noted it already, while the positions were behind.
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
