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
  /** Of a safe exit, which nothing calls off. */
  isSafeExit?: boolean;
  /** Of an exit that is followed by name. */
  exitId?: string;
  /** Each account owes its share of what this exit is to close. */
  isOwed?: boolean;
  /** It takes the place of an order that has failed, and is as old as that one. */
  isRetry?: boolean;
  /** It has been counted already, by `foresee`. */
  isForeseen?: boolean;
  /** An exit that waits for its occasion, and closes nothing yet. */
  awaitsOccasion?: boolean;
  /** A copy that is placed a moment later, and is written down as owed only then. */
  isAnnounced?: boolean;
  /** It has not left, so nothing that the story gains can be its fill. */
  isQueued?: boolean;
  /** It waits for the trader's own price, so it is in flight only until it is answered. */
  isAtOwnPrice?: boolean;
  /** That price. */
  ownPrice?: number;
  /** What has asked for it, as the log names it. */
  purpose?: string;
  /** The rule that opens by it. */
  rule?: string;
  /** On the page's clock, where it has waited since. */
  decidedAt?: number;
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

/**
 * How far an order has come with its sender and its broker:
 *
 * - `queued`: it has not left, so nothing that the story gains can be its fill;
 * - `refused`: the same, for it is to be sent again;
 * - `due`: it is in its book already, or waits for its occasion;
 * - `sent`: its broker has it, or is getting it;
 * - `over`: it has ended there, and what it has left unfilled is taken off;
 * - `outside`: it stands for somebody else's trades, which the story does not show yet.
 */
export type OrderState = 'queued' | 'refused' | 'due' | 'sent' | 'over' | 'outside';

/**
 * Who ends an order before all of it has filled. The program calls it off before it leaves, or cancels it for another exit. What
 * the trader cancels at his broker looks like what the exchange cancels late, or without a reason: of that nobody knows.
 */
export type EndedBy = 'trader' | 'broker' | 'program' | 'unknown';

/** What has become of it. */
export interface TrackedOrder extends Omit<OrderTerms, 'isQueued' | 'isRetry' | 'isForeseen' | 'decidedAt'> {
  state: OrderState;
  endedBy?: EndedBy;
  /** The quantity less what will never be filled. */
  open: number;
  /** Absent until the answer; empty where the answer names no order. */
  id?: string;
  /** On the page's clock; absent for an order of the last page. */
  answeredAt?: number;
  isStop?: boolean;
  /** It is only foreseen: the option whose exit it follows. */
  follows?: string;
  /** When it came into flight and when it ceased to be, on the page's clock. */
  begunAt: number;
  endedAt?: number;
  /** Of an exit that rests at the broker, or has rested there: what is not open any more because it has filled. */
  filled?: number;
  /** Its flight has ended because the story had gained as much: by its own fills, or by those of others. */
  isTakenForFilled?: boolean;
  /** What had neither filled nor rested when its flight ended. */
  unfilled?: number;
}

export const hasLeft = ({ state }: TrackedOrder): boolean => state === 'sent' || state === 'over';

/** Before it leaves, or leaves again, its broker can fill nothing of it. */
export const cannotFill = ({ state }: TrackedOrder): boolean => state === 'queued' || state === 'refused';

export const openUnits = (orders: readonly TrackedOrder[]): number =>
  orders.reduce((sum, { open }) => sum + open, 0);

export const fillOrder = (order: TrackedOrder, units: number): void => {
  order.open -= units;
  order.filled = (order.filled ?? 0) + units;
};

/** It has been changed at the broker. */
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
  /** It rests at the broker. An earlier version may have written this ledger, and calls it so. */
  isWorking?: boolean;
  /** When it was decided, in milliseconds since 1970. */
  at: number;
}

/** One side of an option: what the story showed before these orders, and what of them has not ended. */
export interface KeptSide {
  shown?: number;
  orders?: KeptOrder[];
  atOwnPrice?: OrderAtOwnPrice[];
}

/** One that has been sent at a price which the trader has named himself, and may wait there all day. */
export type OrderAtOwnPrice = Pick<TrackedOrder, 'ownPrice'> &
  Pick<KeptOrder, 'id' | 'quantity' | 'open' | 'isExit' | 'at'>;
