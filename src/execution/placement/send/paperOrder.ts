import type { QueryClient } from '@tanstack/react-query';
import type { OrderRequest } from '../../../gateway';
import { now, PAPER_ACCOUNT_ID, type Side } from '../../../model';
import { orderBookKey } from '../../keys';
import type { PaperOrderRow } from '../../records';
import { type ExitedOption, figuresOf } from '../underway/exitedOption';

const rowOf = (order: OrderRequest): PaperOrderRow => ({
  tradingsymbol: order.tradingSymbol,
  instrument_token: String(order.exchangeInstrumentID ?? ''),
  exchange: order.exchangeSegment,
  transaction_type: order.orderSide,
  quantity: String(order.orderQuantity),
  validity: 'DAY',
  order_type: order.orderType === 'LIMIT' ? 'LIMIT' : 'MARKET',
  price: String(order.limitPrice),
  average_price: String(order.limitPrice),
  pending_quantity: 0,
  order_timestamp: new Date(now()).toISOString(),
  product: order.productType,
  tag: order.orderUniqueIdentifier,
  status: order.orderType === 'LIMIT' ? 'New' : 'Execute',
  ...(order.order_id && { order_id: order.order_id }),
});

type Rows = readonly unknown[];

const changeBook = (cache: QueryClient, change: (rows: Rows) => Rows): void => {
  cache.setQueryData(orderBookKey(PAPER_ACCOUNT_ID), (entry) => {
    const book = (entry?.data ?? {}) as { data?: unknown };
    return { ...entry, data: { ...book, data: change(Array.isArray(book.data) ? book.data : []) } };
  });
};

let appendedRows = 0;

/** Shows a paper order in the order book before the account service has answered. Answers what takes it out again. */
export const appendPaperOrderToBook = (order: OrderRequest, cache: QueryClient): (() => void) => {
  // The cache may put a copy in the place of a row.
  const place = ++appendedRows;
  changeBook(cache, (rows) => [...rows, { ...rowOf(order), place }]);
  return () => changeBook(cache, (rows) => rows.filter((row) => (row as PaperOrderRow).place !== place));
};

type Ordered = Pick<OrderRequest, 'tradingSymbol' | 'orderSide'>;

const unanswered = new Map<Promise<unknown>, Ordered>();
let sentOrders = 0;
let answeredAt = Number.NEGATIVE_INFINITY;

export const sendPaperOrder = <Answer>(answer: Promise<Answer>, order: Ordered): Promise<Answer> => {
  sentOrders += 1;
  unanswered.set(answer, order);
  const forget = () => {
    unanswered.delete(answer);
    answeredAt = performance.now();
  };
  answer.then(forget, forget);
  return answer;
};

/** Until all are answered, the book may show an order as executed that the account service refuses. */
export const arePaperOrdersAnswered = (): boolean => unanswered.size === 0;

interface Tried extends Ordered {
  isExit?: boolean;
}

const tried = new Map<Promise<unknown>, Tried>();

/** Counts an order until its last try is answered: a refused one is sent again at once. */
export const countTries = <Result>(tries: Promise<Result>, order: Tried): Promise<Result> => {
  tried.set(tries, order);
  return tries.finally(() => tried.delete(tries));
};

export const isAnyPaperOrderTried = (): boolean => tried.size > 0;

const executedUnits = (cache: QueryClient, option: string, side: Side): number => {
  const { data = [] } = (cache.getQueryData(orderBookKey(PAPER_ACCOUNT_ID))?.data ?? {}) as {
    data?: PaperOrderRow[];
  };
  return data
    .filter(
      ({ status, tradingsymbol, transaction_type }) =>
        status === 'Execute' && tradingsymbol === option && transaction_type === side,
    )
    .reduce((sum, { quantity }) => sum + Number(quantity), 0);
};

/** A paper exit waits for the last answer to the entries that it closes: until then they may only pass for executed. */
export const areEntriesAnswered = async ({ tradingSymbol, orderSide }: Ordered): Promise<void> => {
  // For another exit only its present answer is awaited: between its tries it may itself wait for this one.
  const awaited = [...unanswered, ...[...tried].filter(([, { isExit }]) => !isExit)];
  const entries = awaited.filter(
    ([, order]) => order.tradingSymbol === tradingSymbol && order.orderSide !== orderSide,
  );
  await Promise.allSettled(entries.map(([answer]) => answer));
};

/** How much a paper exit finds to close, by the paper book: the positions may lack what that tells already. */
export const leftOnPaper = (cache: QueryClient, { tradingSymbol, orderSide }: Ordered): number => {
  const bought = executedUnits(cache, tradingSymbol, 'BUY') - executedUnits(cache, tradingSymbol, 'SELL');
  return Math.max(0, orderSide === 'SELL' ? bought : -bought);
};

/** How long after an answer an exit waits for positions that cannot be built anew. */
const POSITIONS_PATIENCE_MS = 10_000;

/** Whether the positions show what has become of the paper orders of an option: they follow the book a moment later. */
export const isPaperBookShown = (cache: QueryClient, option: ExitedOption): boolean => {
  if (!arePaperOrdersAnswered()) return false;
  if (performance.now() - answeredAt > POSITIONS_PATIENCE_MS) return true;
  return figuresOf(cache, option).closed === executedUnits(cache, option.tradingSymbol, option.side);
};

/** A book that was asked for while an order was on its way may lack it, and would open its position again. */
export const readPaperBook = async <Book>(read: () => Promise<Book>): Promise<Book> => {
  for (;;) {
    while (unanswered.size > 0) await Promise.allSettled(unanswered.keys());
    const sentBefore = sentOrders;
    const book = await read();
    if (sentOrders === sentBefore) return book;
  }
};
