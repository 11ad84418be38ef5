/** An order that stands open in its broker's book. */
export interface OpenOrder {
  id: string;
  quantity: number;
  unfilled: number;
  /** A stop order whose price has been passed. */
  isStop?: boolean;
}

/** An order as its broker's stream tells of it. */
export interface OrderReport {
  id: string;
  quantity: number;
  unfilled: number;
  state?: string;
  limitPrice?: number;
}

/** What is known of an order when it is decided. */
export interface OrderTerms {
  quantity: number;
  isExit?: boolean;
  /** The order belongs to a safe exit, which nothing calls off. */
  isSafeExit?: boolean;
  /** Names the exit that the order belongs to. The first orders of an exit by hand have none. */
  exitId?: string;
  /** Each account owes its share of the exit that the order belongs to. */
  isOwed?: boolean;
  /** The order replaces one that has failed, and counts as decided when that one was. */
  isRetry?: boolean;
  /** `foresee` has counted the order already. */
  isForeseen?: boolean;
  /** An exit that waits for its occasion, and closes nothing yet. */
  awaitsOccasion?: boolean;
  /** A copy that is placed a moment later. Its debt is written down only then. */
  isAnnounced?: boolean;
  /** The order has not left yet, so it cannot have filled anything that the story gains. */
  isQueued?: boolean;
  /** The order waits for a price that the trader has named, so it is in flight only until it is answered. */
  isAtOwnPrice?: boolean;
  /** The price that the trader has named. */
  ownPrice?: number;
  /** What has asked for the order, in the words of the log. */
  purpose?: string;
  /** The rule that opens a position by this order. */
  rule?: string;
  /** When the order was decided, on the page's clock. Absent for an order that is decided now. */
  decidedAt?: number;
}

/** By these calls the sender of an order tells how far it has come, and asks what has become of it. */
export interface CountedOrder {
  /** The order is being sent, and may fill from now on. */
  leaves(): void;
  /** The broker has refused the order, and it will be sent again. */
  returns(): void;
  /** The broker has taken the order, or may have. The id is empty where his answer names none. */
  answered(id: string): void;
  /** The order is sent for fewer units. */
  cutTo(quantity: number): void;
  /** The broker has refused the order for good, or it is not sent after all. */
  drop(): void;
  /** The order is withdrawn from the count, because it is decided and counted anew. */
  takeBack(): void;
  /** Whether the program has called the order off, for example because everything was exited. */
  isCalledOff(): boolean;
  /** Whether the broker took the order and then ended it before all of it had filled. */
  isRejected(): boolean;
}

/**
 * How far an order has come with its sender and its broker:
 *
 * - `queued`: it has not left, so it cannot have filled anything that the story gains;
 * - `refused`: the broker has refused it, so it cannot fill either until it is sent again;
 * - `due`: it may fill before its answer, as on paper, or waits for its occasion;
 * - `sent`: its broker has it, or is getting it;
 * - `over`: it has ended at its broker, and what it has left unfilled is taken off;
 * - `outside`: it stands for somebody else's trades, which the story does not show yet.
 */
export type OrderState = 'queued' | 'refused' | 'due' | 'sent' | 'over' | 'outside';

/**
 * Who has ended an order before all of it had filled. The program calls it off before it leaves, or cancels it for
 * another exit. A cancellation that is late or has no reason is "unknown": it may be the trader's at his broker, or the
 * exchange's.
 */
export type EndedBy = 'trader' | 'broker' | 'program' | 'unknown';

/** An order that the page follows, and what has become of it. */
export interface TrackedOrder extends Omit<OrderTerms, 'isQueued' | 'isRetry' | 'isForeseen' | 'decidedAt'> {
  state: OrderState;
  endedBy?: EndedBy;
  /** The quantity, less what will never fill. What an exit fills while it rests is taken off as well. */
  open: number;
  /** Absent until the answer; empty where the answer names no order. */
  id?: string;
  /** The id in the broker's messages about an order at the trader's own price, whose price may change. */
  toldId?: string;
  /** When the answer came, on the page's clock. Absent for an order of the last page. */
  answeredAt?: number;
  isStop?: boolean;
  /** For a sale that is only foreseen: the option whose exit it will follow. */
  follows?: string;
  /** When the order's flight began and when it ended, on the page's clock. */
  begunAt: number;
  endedAt?: number;
  /** For an exit that rests at the broker, or has rested there: the units that have filled. */
  filled?: number;
  /** The flight ended because the story had gained as many units as were ordered. Others may have traded them. */
  isTakenForFilled?: boolean;
  /** Units that had neither filled nor come to rest when the flight ended. */
  unfilled?: number;
}

export const hasLeft = ({ state }: TrackedOrder): boolean => state === 'sent' || state === 'over';

/** Until an order leaves, or leaves again after a refusal, its broker can fill nothing of it. */
export const cannotFill = ({ state }: TrackedOrder): boolean => state === 'queued' || state === 'refused';

export const openUnits = (orders: readonly TrackedOrder[]): number =>
  orders.reduce((sum, { open }) => sum + open, 0);

export const fillOrder = (order: TrackedOrder, units: number): void => {
  order.open -= units;
  order.filled = (order.filled ?? 0) + units;
};

/** Notes that the order has another quantity at its broker now. */
export const resizeOrder = (order: TrackedOrder, quantity: number): void => {
  order.open = Math.max(0, order.open + quantity - order.quantity);
  order.quantity = quantity;
};

/** An order that has not ended, as the next page takes it up. */
export interface KeptOrder
  extends Pick<
    TrackedOrder,
    'quantity' | 'open' | 'isExit' | 'isSafeExit' | 'exitId' | 'purpose' | 'id' | 'isStop' | 'follows'
  > {
  hasLeft?: boolean;
  isOver?: boolean;
  /** The order rests at the broker. An earlier version, which may have written this ledger, calls that "working". */
  isWorking?: boolean;
  /** When it was decided, in milliseconds since 1970. */
  at: number;
}

/** One side of an option, for the next page: what the story showed before these orders, and which have not ended. */
export interface KeptSide {
  shown?: number;
  orders?: KeptOrder[];
  atOwnPrice?: OrderAtOwnPrice[];
}

/** An order at a price that the trader has named himself. It may wait for that price at the broker all day. */
export type OrderAtOwnPrice = Pick<TrackedOrder, 'ownPrice'> &
  Pick<KeptOrder, 'id' | 'quantity' | 'open' | 'isExit' | 'at'>;
