import { type DataTag, hashKey, type QueryClient } from '@tanstack/react-query';
import { orderBookKey, tradeBookKey } from '../../execution';
import { debounce } from '../../marketdata';
import type { BrokerRow, RowsPlace } from '../brokerRows';
import { overwriteAsItIs } from '../cacheWrites';
import { positionsKey } from '../keys';
import { readAfresh } from '../readAfresh';
import { readOrders } from './changes';
import type { Book, Fill, ReportedOrder, StreamFormat } from './format';

type ListedBook = Exclude<Book, 'balance'>;
type BookKey = DataTag<readonly unknown[], { data?: unknown }>;

/** Requests that begin within so many milliseconds see the same trades. */
const TOGETHER_MS = 20;

/** One account's books in the cache: what a message does to them, and when they are read again. */
export class CachedBooks {
  readonly #keys: Record<ListedBook, BookKey>;
  readonly #later = new Map<string, ReturnType<typeof debounce<[]>>>();
  /** When each book was asked for last, and when the answer was that stands in the cache. */
  readonly #askedAt = { positions: 0, tradeBook: 0 };
  readonly #readAt = { positions: 0, tradeBook: 0 };
  readonly #stopWatching: () => void;

  constructor(
    private readonly cache: QueryClient,
    accountId: number,
    private readonly format: StreamFormat,
    private readonly refetch: Record<Book, () => unknown>,
  ) {
    this.#keys = {
      orderBook: orderBookKey(accountId),
      tradeBook: tradeBookKey(accountId),
      positions: positionsKey(accountId),
    };
    const watched = new Map(
      (['positions', 'tradeBook'] as const).map((book) => [hashKey(this.#keys[book]), book]),
    );
    this.#stopWatching = cache.getQueryCache().subscribe((event) => {
      const book = event.type === 'updated' && watched.get(event.query.queryHash);
      if (!book) return;
      if (event.action.type === 'fetch') this.#askedAt[book] = performance.now();
      if (event.action.type === 'success' && !event.action.manual) this.#readAt[book] = this.#askedAt[book];
    });
    for (const [book, delay] of Object.entries(format.refetchDelays)) {
      this.#later.set(
        book,
        debounce(() => void refetch[book as Book](), delay),
      );
    }
  }

  get orders(): ReportedOrder[] {
    return readOrders(this.format, this.#body('orderBook'));
  }

  get trades(): BrokerRow[] {
    return this.format.tradeBook.rowsOf(this.#body('tradeBook')) ?? [];
  }

  has(book: ListedBook): boolean {
    return this.cache.getQueryData(this.#keys[book]) !== undefined;
  }

  /** Answers whether the broker's own answer has come into the cache. */
  read(book: ListedBook): Promise<boolean> {
    return readAfresh(this.cache, this.#keys[book], this.refetch[book]);
  }

  readAll(): Record<ListedBook, Promise<boolean>> {
    this.refetch.balance();
    return {
      tradeBook: this.read('tradeBook'),
      orderBook: this.read('orderBook'),
      positions: this.read('positions'),
    };
  }

  readLaterAfter(event: keyof StreamFormat['refetchesAfter']): void {
    const { refetchesAfter } = this.format;
    const books = refetchesAfter[event] ?? (event === 'rejection' ? refetchesAfter.order : []);
    for (const book of books) this.#later.get(book)?.ask();
  }

  end(): void {
    this.#stopWatching();
    for (const refetch of this.#later.values()) refetch.cancel();
  }

  writeOrder(order: ReportedOrder): void {
    const { orderBook, withOrder } = this.format;
    if (withOrder) this.#change('orderBook', orderBook, (rows = []) => withOrder(rows, order));
  }

  /** Answers the position's row after the fill, if the fill has changed it. */
  writeFill(fill: Fill, isCopied: boolean): BrokerRow | undefined {
    const { fills, tradeBook } = this.format;
    if (!fills) return undefined;
    const { idOf, wholeOrderOf, positions, isPositionOf, positionAfter, withTrade } = fills;
    const isListed = (row: BrokerRow) =>
      idOf?.(row) === fill.id || (wholeOrderOf && wholeOrderOf(row) === fill.copy?.orderId);
    // The event has come late: positions and trades are read together, and hold it already.
    if (idOf && this.trades.some(isListed)) return undefined;

    const mayBeHeld = this.#arePositionsAhead;
    if (withTrade) this.#change('tradeBook', tradeBook, (rows = []) => withTrade(rows, fill, isCopied));
    if (mayBeHeld) for (const book of ['tradeBook', 'positions'] as const) void this.read(book);
    if (fill.unpatched || mayBeHeld) return undefined;
    let position: BrokerRow | undefined;
    this.#changePositions(positions, (rows) => {
      const place = rows.findIndex((row) => isPositionOf(row, fill));
      position = positionAfter(fill, rows[place]);
      return place < 0 ? [...rows, position] : rows.with(place, position);
    });
    return position;
  }

  writePosition(row: BrokerRow): void {
    const messages = this.format.positionMessages;
    if (messages) this.#changePositions(messages.positions, (rows) => messages.withPosition(rows, row));
  }

  /** The positions are of a later reading than the trades: nothing tells whether a fill is in them already. */
  get #arePositionsAhead(): boolean {
    return this.#readAt.positions > this.#readAt.tradeBook + TOGETHER_MS;
  }

  #body(book: ListedBook): unknown {
    return this.cache.getQueryData(this.#keys[book])?.data;
  }

  /** Positions that have not been read stay absent: one row would pass for all that the account holds. */
  #changePositions(place: RowsPlace, change: (rows: BrokerRow[]) => BrokerRow[]): void {
    if (this.#body('positions')) this.#change('positions', place, (rows) => rows && change(rows));
  }

  #change(book: ListedBook, place: RowsPlace, change: (rows?: BrokerRow[]) => BrokerRow[] | undefined): void {
    const entry = this.cache.getQueryData(this.#keys[book]);
    const before = place.rowsOf(entry?.data);
    const rows = change(before);
    if (!rows?.length || rows === before) return;
    overwriteAsItIs(this.cache, this.#keys[book], { ...entry, data: place.withRows(entry?.data, rows) });
  }
}
