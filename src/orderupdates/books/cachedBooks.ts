import { type DataTag, hashKey, type QueryClient } from '@tanstack/react-query';
import { orderBookKey, tradeBookKey } from '../../execution';
import { debounce } from '../../marketdata';
import { type BrokerAccount, type Side, type TradingSymbol, utcDay } from '../../model';
import { loadedInstruments } from '../../model/page';
import { isNoData, rowsIn } from '../brokerAnswers';
import { type BrokerRow, numberIn, type RowsPlace, textIn } from '../brokerRows';
import { overwriteAsItIs } from '../cacheWrites';
import { readOrders, readRows } from '../duties/changes';
import type { Book, Fill, ReportedOrder, StreamFormat } from '../duties/format';
import { asItIsNow, memoryOf } from '../duties/memory';
import { positionsKey } from '../keys';
import { hiddenUnits } from '../positions/hiddenPositions';
import { readAfresh } from '../readAfresh';
import { CarriedIn, tradedIn } from './carriedIn';
import { HeardPositions } from './heardPositions';
import { LateReadings } from './lateReadings';
import { ToldTrades } from './toldTrades';

export type ListedBook = Exclude<Book, 'balance'>;
/** The books that tell what has happened earlier in the day. */
export type DayBook = Exclude<ListedBook, 'positions'>;
const SIDES: Side[] = ['BUY', 'SELL'];

/** What the family accounts have copied of the other orders in an option. */
interface OtherCopies {
  /** How many of the units that an order has filled still have to be copied. */
  owedOf(order: ReportedOrder, filled: number): number;
  /** Orders that have been copied before all of their fills were known. */
  early: readonly ReportedOrder[];
}

/** A broker answers only a few readings of his trade book a second. */
const TRADES_EVERY_MS = 300;

export type Refetch = (options?: { cancelRefetch: boolean }) => unknown;

type BookKey = DataTag<readonly unknown[], { data?: unknown }>;

/**
 * One account's books in the cache: what a message does to them, and when they are read again.
 *
 * The stream, the order book, the trade book and the positions all tell of a trade, each in its own time, and any of
 * them may lack it. Exits are cut to what the positions show. So on each side of an option the positions show at least:
 *
 * - what was **carried in** (`CarriedIn`), and
 * - the day's trades of which the stream or the trade book has **told** (`ToldTrades`).
 *
 * Only what the broker's answer lacks of that sum is added to it. An example, for the sales of an option, in units:
 *
 * | what happens                                      | carried in | told | the broker's answer | shown |
 * | ------------------------------------------------- | ---------- | ---- | ------------------- | ----- |
 * | the day begins                                    | 130        | 0    | 130                 | 130   |
 * | the stream tells of a sale of 65                  | 130        | 65   | 130                 | 195   |
 * | the trade book lists that sale                    | 130        | 65   | 130                 | 195   |
 * | the broker's positions include the sale           | 130        | 65   | 195                 | 195   |
 * | the trade book lists 65 more, without any event   | 130        | 130  | 195                 | 260   |
 *
 * As long as the positions lack what orders have filled, they are asked for again (`LateReadings`). They may also be
 * ahead of the events: until the trade book tells which trades they include, `HeardPositions` counts by events alone.
 */
export class CachedBooks {
  /** Books that tell what happened before the stream began, and that have not been read yet. */
  readonly unread = new Set<DayBook>();
  readonly #keys: Record<ListedBook, BookKey>;
  readonly #later = new Map<string, ReturnType<typeof debounce<[]>>>();
  readonly #heard: HeardPositions;
  readonly #late: LateReadings;
  readonly #told: ToldTrades;
  readonly #carried: CarriedIn;
  /** By order: how many units it is known to have filled, and the day of its last known fill. */
  readonly #filled = new Map<string, { order: ReportedOrder; units: number; day: string }>();
  readonly #readTogether = debounce(() => {
    void this.read('positions');
    this.#readTradesInTurn();
  }, 0);
  /** When the trade book is read next, or was read last, to learn which trades the positions include. */
  #tradesDue = Number.NEGATIVE_INFINITY;
  #tradesTimer: ReturnType<typeof setTimeout> | undefined;
  readonly #stopListening: () => void;
  /** Whether the trade book has told what was traded before the stream began. */
  #isDayKnown = false;

  constructor(
    private readonly cache: QueryClient,
    private readonly account: BrokerAccount,
    private readonly format: StreamFormat,
    private readonly refetch: Record<Book, Refetch>,
  ) {
    const { id: accountId, brokerName } = account;
    this.#keys = {
      orderBook: orderBookKey(accountId),
      tradeBook: tradeBookKey(accountId),
      positions: positionsKey(accountId),
    };
    this.#heard = new HeardPositions(cache, this.#keys, brokerName);
    this.#told = new ToldTrades(format, () => this.trades);
    this.#carried = new CarriedIn(cache, this.#keys, account, this.#told);
    this.#late = new LateReadings(cache, account, {
      orders: () => this.orders,
      heardOrders: () => this.#heardOrders(),
      isListedBeyond: (positions, option) =>
        SIDES.some((side) => this.#toldBeyond(positions, option, side) > 0),
      toldUnits: (option) => SIDES.reduce((sum, side) => sum + this.#told.unitsOf(option, side), 0),
      readAgain: () => void this.read('positions'),
      readSettled: () => void this.#readSettled(),
    });
    this.#stopListening = this.onAnswer((book) => {
      if (book === 'tradeBook') this.#showListed();
    });
    for (const [book, delay] of Object.entries(format.refetchDelays)) {
      const read = () => void refetch[book as Book]();
      const meanwhile = book === 'positions' ? this.#positionsMeanwhile(delay) : undefined;
      this.#later.set(book, debounce(read, delay, meanwhile));
    }
  }

  get orders(): ReportedOrder[] {
    const memory = memoryOf(this.cache, this.account.id);
    return readOrders(this.format, this.#body('orderBook')).map((order) => asItIsNow(memory, order));
  }

  get trades(): BrokerRow[] {
    return this.format.tradeBook.rowsOf(this.#body('tradeBook')) ?? [];
  }

  /** Calls `hear` for every answer with one of these books, also a refusal, until the returned function is called. */
  onAnswer(hear: (book: DayBook) => void): () => void {
    const dayBooks: DayBook[] = ['orderBook', 'tradeBook'];
    const books = new Map(dayBooks.map((book) => [hashKey(this.#keys[book]), book]));
    return this.cache.getQueryCache().subscribe((event) => {
      const book = event.type === 'updated' && books.get(event.query.queryHash);
      if (!book) return;
      const { action } = event;
      const isAnswer = action.type === 'success' ? !action.manual : action.type === 'failed';
      if (isAnswer || action.type === 'error') hear(book);
    });
  }

  /** Whether the book was asked for, but no readable answer has come. A refusal is no answer. */
  isMissing(book: DayBook): boolean {
    const state = this.cache.getQueryState(this.#keys[book]);
    if (!state || isNoData(state.fetchFailureReason)) return false;
    // The cached rows may date from before the account was last switched off.
    if (state.fetchFailureReason) return true;
    try {
      rowsIn(state.data?.data, this.format[book].rowsOf);
      return false;
    } catch {
      return true;
    }
  }

  /** Reads a book again, and answers whether the broker's own answer has come. */
  async read(book: ListedBook): Promise<boolean> {
    const isFresh = await readAfresh(this.cache, this.#keys[book], this.refetch[book]);
    if (book === 'positions') return isFresh;
    const isEmpty = isNoData(this.cache.getQueryState(this.#keys[book])?.fetchFailureReason);
    return isEmpty || (isFresh && !this.isMissing(book));
  }

  /** Reads the trade book only as often as its broker answers. No fill waits for it: the positions are read at once. */
  #readTradesInTurn(): void {
    const now = performance.now();
    if (this.#tradesDue > now) return;
    this.#tradesDue = Math.max(now, this.#tradesDue + TRADES_EVERY_MS);
    const read = () =>
      void readAfresh(this.cache, this.#keys.tradeBook, this.refetch.tradeBook, TRADES_EVERY_MS);
    if (this.#tradesDue === now) read();
    else this.#tradesTimer = setTimeout(read, this.#tradesDue - now);
  }

  /** Whether the positions are known to be older than a trade of the option. */
  lacks(tradingSymbol: TradingSymbol): boolean {
    return this.#late.areLacking(tradingSymbol);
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
    for (const book of this.format.refetchesAfter[event] ?? []) this.#later.get(book)?.ask();
  }

  end(): void {
    this.#stopListening();
    this.#heard.end();
    this.#carried.end();
    this.#late.end();
    this.#readTogether.cancel();
    clearTimeout(this.#tradesTimer);
    for (const refetch of this.#later.values()) refetch.cancel();
  }

  /** The units traded on an order's side of its option that the positions do not show yet. */
  lackingBy(order: ReportedOrder): number {
    return this.#late.lackingBy(order);
  }

  /** The account may have traded. Until the broker has caught up, his positions may lack the trade. */
  expectTrade(): void {
    this.#late.expect();
  }

  writeOrder(order: ReportedOrder): void {
    const { orderBook, withOrder } = this.format;
    if (withOrder) this.#change('orderBook', orderBook, (rows = []) => withOrder(rows, order));
  }

  /** Adds to the positions what they lack of an ended order, of which the trade book lists `quantity` units. */
  writeListed(order: ReportedOrder, quantity: number): void {
    this.#readIfBehind();
    this.#writeUnshown({ ...order, quantity, price: order.averagePrice });
  }

  /**
   * Reads the positions again if they were read before the trade book. A reading that is under way goes on, and is
   * repeated if another event breaks it off.
   */
  #readIfBehind(): void {
    if (!this.#heard.isTradeBookAhead) return;
    const { positions } = this.#keys;
    if (this.#isUnderWay('positions'))
      void readAfresh(this.cache, positions, () => this.refetch.positions({ cancelRefetch: false }));
    else this.#readTogether.ask();
  }

  /** Enters a fill in the books. Answers the position's row after the fill, if the fill has changed it. */
  writeFill(fill: Fill, isCopied: boolean): BrokerRow | undefined {
    const { fills, tradeBook } = this.format;
    if (!fills) return undefined;
    if (this.isListed(fill)) {
      if (this.#heard.isTradeBookAhead) this.#readTogether.ask();
      return this.#writeUnshown(fill);
    }
    const mayBeHeld = this.#heard.isApart(fill.tradingSymbol);
    this.#count(fill.row, fill.quantity);
    const { withTrade } = fills;
    this.#told.add(fill, () => {
      if (withTrade) this.#change('tradeBook', tradeBook, (rows = []) => withTrade(rows, fill, isCopied));
    });
    if (fill.unpatched || !fill.side) return undefined;
    if (mayBeHeld) {
      this.#heard.add(fill);
      this.#readTogether.ask();
      return this.#writeUnshown(fill);
    }
    // A trade may happen between the answers of the two books, though both are asked for together.
    const isAllKnown = this.#carried.unitsOf(fill.tradingSymbol, fill.side) !== undefined;
    return isAllKnown ? this.#writeUnshown(fill) : this.#addToPosition(fill);
  }

  /**
   * Adds a fill that the positions may already include: only the units that they lack, judged by the trade book and the
   * stream. Some brokers are late with the positions alone.
   */
  #writeUnshown(fill: Fill): BrokerRow | undefined {
    const { tradingSymbol, side, unpatched } = fill;
    if (unpatched || !side) return undefined;
    const quantity = Math.min(fill.quantity, this.#toldBeyond(this.#ownPositions(fill), tradingSymbol, side));
    if (quantity <= 0) return undefined;
    const position = this.#addToPosition({ ...fill, quantity });
    this.#heard.shows(tradingSymbol);
    return position;
  }

  /** Adds trades that only the trade book lists: their events may be lost, and the broker's positions late. */
  #showListed(): void {
    const news = this.#told.takeNews();
    const isFirst = !this.#isDayKnown;
    this.#isDayKnown ||= !this.isMissing('tradeBook');
    // The first answer lists the trades of the whole day, and the positions are read together with it.
    if (isFirst || this.unread.has('tradeBook')) return;
    if (news.length > 0) this.expectTrade();
    for (const fill of news) if (fill.price > 0) this.#writeUnshown(fill);
  }

  /** The positions in the fill's option, or all if none is found: there may be hundreds, and fills come in bursts. */
  #ownPositions(fill: Fill): unknown {
    const { positions, isPositionOf } = this.format.fills ?? {};
    const all = this.#body('positions');
    const own = positions?.rowsOf(all)?.filter((row) => isPositionOf?.(row, fill)) ?? [];
    return own.length > 0 ? positions?.withRows(undefined, own) : all;
  }

  #addToPosition(fill: Fill): BrokerRow | undefined {
    const { fills } = this.format;
    if (!fills) return undefined;
    const { positions, isPositionOf, positionAfter } = fills;
    let position: BrokerRow | undefined;
    this.#changePositions(positions, (rows) => {
      const place = rows.findIndex((row) => isPositionOf(row, fill));
      position = positionAfter(fill, rows[place]);
      return place < 0 ? [...rows, position] : rows.with(place, position);
    });
    return position;
  }

  /** Whether the trade book listed a fill before its event came. Positions read as late as that book include it. */
  isListed(fill: Fill): boolean {
    const { idOf, wholeOrderOf, holdsPart } = this.format.fills ?? {};
    if (!idOf) return false;
    if (fill.id && this.#told.isListed(fill.id)) return true;
    if (!wholeOrderOf) return false;
    const isOfOrder = (row: BrokerRow) =>
      (fill.copy && wholeOrderOf(row) === fill.copy.orderId) || holdsPart?.(row, fill);
    return this.trades.some((row) => !idOf(row) && isOfOrder(row));
  }

  writePosition(row: BrokerRow): void {
    const messages = this.format.positionMessages;
    const before = this.#body('positions');
    if (messages) this.#changePositions(messages.positions, (rows) => messages.withPosition(rows, row));
    this.#heard.compare(before);
  }

  /** Counts what an order has newly filled, where only messages about positions tell of fills. */
  hearOrder(order: ReportedOrder): void {
    const quantity = this.format.positionMessages ? this.unheardOf(order) : 0;
    if (quantity <= 0) return;
    this.#count(order.row, quantity);
    this.#heard.add({ ...order, quantity });
  }

  /** The units that an order has filled beyond the fills that are already counted. */
  unheardOf(order: ReportedOrder): number {
    return order.quantity - order.unfilled - this.#heldOf(order);
  }

  /**
   * How many units an order could close just before it filled its last `units`. Of these, the trade book and the stream
   * lack the `unheard` ones. Trades that the family has still to copy count as later ones. In doubt it is less: a copy
   * sent as an entry closes as well, but one sent as an exit is lost if it finds nothing to close.
   */
  closableBefore(order: ReportedOrder, units: number, unheard: number, copies: OtherCopies): number {
    const held = this.#heard.heldOf(order.tradingSymbol);
    if (!held) return 0;
    const traded = { BUY: held.closedBuyQuantity, SELL: held.closedSellQuantity };
    const others = this.#tradedBeside(order, copies);
    // The trade book may be ahead of the positions, which then lack some of the trades that it lists.
    const holdsOf = (later: number, side: Side) => Math.min(later, traded[side] - others[side].copied);
    const [side, opposite, left]: [Side, Side, number] =
      order.side === 'BUY' ? ['BUY', 'SELL', -held.netQuantity] : ['SELL', 'BUY', held.netQuantity];
    const closed = holdsOf(Math.max(units - unheard, 0) + others[side].owed, side);
    const opened = Math.max(holdsOf(others[opposite].owed, opposite), 0);
    // A trade that has closed a position hidden by the position filter looks like an open position, but is none.
    const hidden = hiddenUnits(this.cache, this.account).get(order.tradingSymbol) ?? 0;
    const unseen = Math.min(0, side === 'BUY' ? -hidden : hidden);
    return Math.max(left + unseen + closed - opened + others[opposite].early - others[side].early, 0);
  }

  /** By side, the units of the option's other orders that are still to be copied, are copied, or were copied early. */
  #tradedBeside(order: ReportedOrder, { owedOf, early }: OtherCopies) {
    const sums = { BUY: { owed: 0, copied: 0, early: 0 }, SELL: { owed: 0, copied: 0, early: 0 } };
    for (const { order: other, units } of this.#filledBeside(order)) {
      if (!other.side) continue;
      const owed = owedOf(other, units);
      sums[other.side].owed += owed;
      sums[other.side].copied += Math.max(0, units - owed);
    }
    for (const other of early) if (other.side) sums[other.side].early += this.unheardOf(other);
    return sums;
  }

  /** The day's orders, each with all fills of which the order book or the stream has told. */
  #heardOrders(): ReportedOrder[] {
    const today = utcDay();
    const orders = new Map(this.orders.map((order) => [this.#idInTrades(order), order]));
    for (const [id, { order, units, day }] of this.#filled) {
      if (day !== today) continue;
      const { quantity, unfilled } = orders.get(id) ?? { quantity: 0, unfilled: 0 };
      orders.set(id, { ...order, unfilled: order.quantity - Math.max(units, quantity - unfilled) });
    }
    return [...orders.values()];
  }

  /** Only a trade book that was asked for after the positions had come lists all that they show. */
  async #readSettled(): Promise<void> {
    if ((await this.read('positions')) && this.format.fills) await this.read('tradeBook');
  }

  /**
   * How many more units are known to have been carried in or traded than `positions` show. In doubt the answer is too
   * small.
   */
  #toldBeyond(positions: unknown, option: TradingSymbol, side: Side): number {
    // Neither trades nor positions can be read without the instrument lists.
    if (!option || !loadedInstruments()) return 0;
    const units = (this.#carried.unitsOf(option, side) ?? 0) + this.#told.unitsOf(option, side);
    return units - tradedIn(this.account.brokerName, positions, option)[side];
  }

  /** The id by which an order's trades name it. It may differ from the order's own id. */
  #idInTrades({ row, id }: ReportedOrder): string {
    const { tradeFields } = this.format;
    return tradeFields ? textIn(row[tradeFields.orderId]) : id;
  }

  #filledBeside(order: ReportedOrder): Iterable<{ order: ReportedOrder; units: number }> {
    const { fills, tradeFields } = this.format;
    const isBeside = (other: ReportedOrder) =>
      other.isCarried &&
      other.tradingSymbol === order.tradingSymbol &&
      this.#idInTrades(other) !== this.#idInTrades(order);
    const filled = new Map<string, { order: ReportedOrder; units: number }>();
    for (const trade of readRows(this.format, this.trades)) {
      if (!isBeside(trade)) continue;
      const { row } = trade;
      const fill = fills?.read?.(row);
      if (fill?.isCarried === false || fill?.unpatched) continue;
      // An order that is copied as a whole counts with all its trades; fills that are copied one by one count alone.
      const key = tradeFields ? this.#idInTrades(trade) : String(filled.size);
      const units = tradeFields ? numberIn(row[tradeFields.quantity]) : (fill?.copy?.quantity ?? 0);
      filled.set(key, { order: trade, units: units + (filled.get(key)?.units ?? 0) });
    }
    // The trade book may lack fills that the stream has told of.
    for (const [id, heard] of this.#filled)
      if (isBeside(heard.order) && heard.units > (filled.get(id)?.units ?? 0)) filled.set(id, heard);
    return filled.values();
  }

  /**
   * Some brokers tell of an order's first trades only that the positions have changed. These are then also read while
   * the orders keep changing, and a reading that is under way is not broken off.
   */
  #positionsMeanwhile(delay: number) {
    const { positionMessages, refetchesAfter } = this.format;
    if (positionMessages || !refetchesAfter.position) return undefined;
    return { every: 2 * delay, run: () => void this.refetch.positions({ cancelRefetch: false }) };
  }

  #heldOf({ row, tradingSymbol, side }: ReportedOrder): number {
    const { orderId, quantity } = this.format.tradeFields ?? {};
    if (!orderId || !quantity) return 0;
    const id = textIn(row[orderId]);
    let listed = 0;
    for (const trade of this.trades) if (textIn(trade[orderId]) === id) listed += numberIn(trade[quantity]);
    const told = side ? this.#told.unitsOfOrder(id, tradingSymbol, side) : 0;
    return Math.max(listed, told, this.#filled.get(id)?.units ?? 0);
  }

  #count(row: BrokerRow, quantity: number): void {
    const { orderId } = this.format.tradeFields ?? {};
    const order = this.format.readOrder(row);
    const units = this.#heldOf(order) + quantity;
    if (orderId) this.#filled.set(textIn(row[orderId]), { order, units, day: utcDay() });
  }

  #isUnderWay(book: ListedBook): boolean {
    return this.cache.getQueryState(this.#keys[book])?.fetchStatus === 'fetching';
  }

  #body(book: ListedBook): unknown {
    return this.cache.getQueryData(this.#keys[book])?.data;
  }

  /** Positions that have not been read stay absent: one row would pass for all that the account holds. */
  #changePositions(place: RowsPlace, change: (rows: BrokerRow[]) => BrokerRow[]): void {
    if (this.#body('positions')) this.#change('positions', place, (rows) => rows && change(rows));
  }

  #change(book: ListedBook, place: RowsPlace, change: (rows?: BrokerRow[]) => BrokerRow[] | undefined): void {
    // A change would break off the reading that tells of the whole day.
    const isAwaited = this.unread.has(book as DayBook) && this.#isUnderWay(book);
    if (isAwaited) return;
    const entry = this.cache.getQueryData(this.#keys[book]);
    const before = place.rowsOf(entry?.data);
    const rows = change(before);
    if (!rows?.length || rows === before) return;
    overwriteAsItIs(this.cache, this.#keys[book], { ...entry, data: place.withRows(entry?.data, rows) });
  }
}
