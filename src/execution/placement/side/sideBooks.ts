import type { OpenOrder, TrackedOrder } from './trackedOrder';

/** What the orders of one side know of their account. */
export interface SideBooks {
  /** Units that the story shows as traded today on this side; nothing for an account without a story. */
  shown(): number | undefined;
  /** The orders that are open on this side; nothing when the broker does not tell. */
  readOpenOrders(): Promise<OpenOrder[] | undefined>;
  /** Answers whether the story is that of a new reading now. */
  read(): Promise<boolean>;
  /** What the page's order book says of an order; nothing for one that it does not list. */
  stateOf(id: string): { unfilled: number; isOpen: boolean } | undefined;
  /** Whether there is an order book, and it does not list the order. */
  lacks?(id: string): boolean;
  /** To be called when something has changed that the next page has to know. */
  changed?(): void;
}

/** Whether nothing of an order is open any more, and only the positions may lack what it has filled. */
export const isTraded = (books: SideBooks, { id, state }: TrackedOrder): boolean => {
  if (state === 'outside' || state === 'over') return true;
  const listed = id ? books.stateOf(id) : undefined;
  return listed !== undefined && !listed.isOpen && listed.unfilled === 0;
};
