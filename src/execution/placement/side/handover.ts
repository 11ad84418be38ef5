import { now } from '../../../model';
import { LATE_POSITIONS_MS } from '../../latePositions';
import { type Landing, READ_AFTER, type SideParts } from './landing';
import { isTraded } from './sideBooks';
import {
  hasLeft,
  type KeptOrder,
  type KeptSide,
  type OpenOrder,
  openUnits,
  type TrackedOrder,
} from './trackedOrder';

/** How long an order of the last page that had no answer may take to appear in its broker's order book. */
export const UNANSWERED_READ_AFTER = LATE_POSITIONS_MS.usual;

/** An order that waits at the trader's own price is passed on apart, as it is meant to wait. */
const isDueOnNextPage = (order: TrackedOrder): boolean =>
  order.open > 0 && order.state !== 'outside' && !(order.isAtOwnPrice && hasLeft(order));

const asKept = (order: TrackedOrder, isWorking?: true): KeptOrder => {
  const { quantity, open, isExit, isSafeExit, exitId, purpose, id, isStop, follows, state, begunAt } = order;
  const at = now() - (performance.now() - begunAt);
  const kept = { id, open, isStop, follows, hasLeft: hasLeft(order), isOver: state === 'over', isWorking };
  return { quantity, isExit, isSafeExit, exitId, purpose, ...kept, at };
};

/** An order that had no answer gets an empty id, and is known by its size. */
const fromKept = ({ at, hasLeft, isOver, isWorking, ...kept }: KeptOrder): TrackedOrder => {
  const takenUpAt = performance.now();
  return {
    ...kept,
    id: kept.id ?? '',
    state: isOver ? 'over' : hasLeft || isWorking ? 'sent' : 'due',
    begunAt: takenUpAt - (now() - at),
    endedAt: isWorking ? takenUpAt : undefined,
  };
};

/** What passes from one page to the next: the orders of one side that have not ended, and what the story has shown. */
export class Handover {
  /** What the story will show when the last page's orders have filled. */
  #due = 0;
  /** Whether the program has ordered here. What somebody else has ordered, the next page finds at the broker. */
  #areOwn = false;

  constructor(
    private readonly side: SideParts,
    private readonly landing: Landing,
  ) {}

  /** To be called for each order of this page. */
  noteOrder(): void {
    this.#areOwn = true;
    this.side.books.changed?.();
  }

  /** What the next page has to know, should this one end now. */
  get kept(): KeptSide {
    if (!this.#areOwn) return {};
    const { day, flight, resting } = this.side;
    const lastEnd = Math.max(day.newest?.endedAt ?? 0, this.landing.takenUpAt);
    const isYoung = performance.now() < lastEnd + LATE_POSITIONS_MS.busy;
    this.#areOwn = flight.units + flight.unitsAtRest > 0 || isYoung;
    if (!this.#areOwn) return {};
    const orders = [
      ...flight.orders.filter(isDueOnNextPage).map((order) => asKept(order)),
      ...resting.orders.filter(isDueOnNextPage).map((order) => asKept(order, true)),
    ];
    const outside = openUnits(flight.orders.filter(({ state }) => state === 'outside'));
    const before = flight.shownBefore;
    return {
      shown: before === undefined ? undefined : before + outside,
      orders: orders.length > 0 ? orders : undefined,
    };
  }

  /**
   * Goes on with what the last page had ordered. The story counts the whole day, so it can be compared with that
   * page's. Where a broker is behind with the positions it shows less now, and what is missing counts as in flight as
   * well.
   */
  takeUp({ shown, orders = [] }: KeptSide): void {
    const { day, flight, resting } = this.side;
    this.#areOwn = true;
    this.landing.takenUpAt = performance.now();
    this.#due = (shown ?? 0) + orders.reduce((sum, { open }) => sum + open, 0);
    const left = orders.map(fromKept);
    for (const order of left) day.add(order);
    for (const order of left) if (order.endedAt !== undefined) resting.add(order);
    flight.takeUp(
      shown,
      left.filter(({ endedAt }) => endedAt === undefined),
    );
    this.landing.awaitBooks();
  }

  /** The last page has seen so much. If a broker lists nothing for once, nothing would seem to be owed any more. */
  expectShown(shown: number): void {
    if (this.landing.takenUpAt === Number.NEGATIVE_INFINITY) this.takeUp({ shown });
  }

  /** Whether the story shows the fills of all that the last page had sent. */
  get hasFilled(): boolean {
    return (this.side.books.shown() ?? 0) >= this.#due;
  }

  /** Gives an open order's id to an order of the last page that had no answer, if it may be the same one. */
  identify({ id, quantity }: OpenOrder): void {
    const { day, flight } = this.side;
    const isMeant = (order: TrackedOrder) => order.id === '' && order.quantity === quantity;
    // Of several orders of this size it is the oldest, which was still open when the others left. If somebody else has
    // closed the position since, the order passes for filled, and only the day's list has it.
    const unnamed = flight.orders.find(isMeant) ?? day.newestFirst.find(isMeant);
    if (unnamed) unnamed.id = id;
  }

  /**
   * Finds the last page's orders that had no answer among these, which have filled. Such an order is only there if the
   * story lacks fills that no known order explains.
   */
  identifyFilled(orders: readonly OpenOrder[], unshown: number): void {
    const { day, flight } = this.side;
    for (const order of orders) {
      const filled = order.quantity - order.unfilled;
      if (filled > 0 && filled <= flight.unexplained(unshown) && !day.hasPlaced(order.id))
        this.identify(order);
    }
  }

  /** To be called once the page has its order book, which may tell of orders that have ended between the two pages. */
  settle(): void {
    const { books, flight } = this.side;
    const isOutside = ({ state }: TrackedOrder) => state === 'outside';
    if (!flight.orders.some((order) => isOutside(order) || order.begunAt < this.landing.takenUpAt)) return;
    for (const order of flight.orders) {
      const listed = order.id && !isTraded(books, order) ? books.stateOf(order.id) : undefined;
      if (!listed || listed.isOpen) continue;
      flight.reduce(order, Math.min(order.open, listed.unfilled));
      flight.turn(order, 'over');
    }
    this.landing.settle();
    if (flight.units === 0) return;
    const dueAt = ({ id, begunAt }: TrackedOrder) => begunAt + (id ? READ_AFTER : UNANSWERED_READ_AFTER);
    const due = Math.max(...flight.orders.filter((order) => !isOutside(order)).map(dueAt));
    this.landing.putOff();
    this.landing.awaitBooks(Number.isFinite(due) ? Math.max(0, due - performance.now()) : READ_AFTER);
  }
}
