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
/** They tell what has happened earlier in the day. */
export type DayBook = Exclude<ListedBook, 'positions'>;
const SIDES: Side[] = ['BUY', 'SELL'];

/** What has been copied of the other orders in an option. */
interface OtherCopies {
  /** How many of the units that an order has filled are to be copied yet. */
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
 * A trade is told by the stream, the order book, the trade book and the positions, each in its own time, and any of them
 * may lack it. An exit is cut to what the positions show. So of each side of an option they show at least:
 *
 * - what was **carried in** (`CarriedIn`), and
 * - what the stream or the trade book has **told** of the day's trades (`ToldTrades`).
 *
 * Only what the broker's answer lacks of that is added. An example, for the sales of an option, in units:
 *
 * | what happens                                  | carried in | told | the broker's answer | shown |
 * | --------------------------------------------- | ---------- | ---- | ------------------- | ----- |
 * | the day begins                                | 130        | 0    | 130                 | 130   |
 * | the stream tells of a sale of 65              | 130        | 65   | 130                 | 195   |
 * | the trade book lists it                       | 130        | 65   | 130                 | 195   |
 * | the broker's positions hold it                | 130        | 65   | 195                 | 195   |
 * | it lists 65 more, of which no event has told  | 130        | 130  | 195                 | 260   |
 *
 * As long as an answer lacks what orders have filled, it is asked for again (`LateReadings`). It may be ahead of the events,
 * too: until the trade book tells which trades it has seen, `HeardPositions` counts by the events alone.
 */
export class CachedBooks {
  /** Books that are to tell what happened before the stream began, and have not been read yet. */
  readonly unread = new Set<DayBook>();
  readonly #keys: Record<ListedBook, BookKey>;
  readonly #later = new Map<string, ReturnType<typeof debounce<[]>>>();
  readonly #heard: HeardPositions;
  readonly #late: LateReadings;
  readonly #told: ToldTrades;
  readonly #carried: CarriedIn;
  /** By order: the units that the account is known to hold by it, and the day of the last. */
  readonly #filled = new Map<string, { order: ReportedOrder; units: number; day: string }>();
  readonly #readTogether = debounce(() => {
    void this.read('positions');
    this.#readTradesInTurn();
  }, 0);
  /** When the trade book is read next, or was read last, to tell what the positions hold. */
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

  /** Hears of every answer with one of these books, also of a refusal, until the returned function is called. */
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

  /** Whether the broker has been asked for the book in vain: a refusal is no answer. */
  isMissing(book: DayBook): boolean {
    const state = this.cache.getQueryState(this.#keys[book]);
    if (!state || isNoData(state.fetchFailureReason)) return false;
    // The rows may be those from before the account was last switched off.
    if (state.fetchFailureReason) return true;
    try {
      rowsIn(state.data?.data, this.format[book].rowsOf);
      return false;
    } catch {
      return true;
    }
  }

  /** Answers whether the broker's own answer has come. */
  async read(book: ListedBook): Promise<boolean> {
    const isFresh = await readAfresh(this.cache, this.#keys[book], this.refetch[book]);
    if (book === 'positions') return isFresh;
    const isEmpty = isNoData(this.cache.getQueryState(this.#keys[book])?.fetchFailureReason);
    return isEmpty || (isFresh && !this.isMissing(book));
  }

  /** No fill waits for it: the positions are read at once. */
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

  /** What has been traded on an order's side of its option and the positions do not show yet, in units. */
  lackingBy(order: ReportedOrder): number {
    return this.#late.lackingBy(order);
  }

  /** Until the broker has caught up, the positions that he answers may lack a trade. */
  expectTrade(): void {
    this.#late.expect();
  }

  writeOrder(order: ReportedOrder): void {
    const { orderBook, withOrder } = this.format;
    if (withOrder) this.#change('orderBook', orderBook, (rows = []) => withOrder(rows, order));
  }

  /** An order has ended of which the trade book lists so many units: the positions may lack them. */
  writeListed(order: ReportedOrder, quantity: number): void {
    this.#readIfBehind();
    this.#writeUnshown({ ...order, quantity, price: order.averagePrice });
  }

  /**
   * The positions may have been read before the trade book. A reading that is under way is made again if another event
   * breaks it off.
   */
  #readIfBehind(): void {
    if (!this.#heard.isTradeBookAhead) return;
    const { positions } = this.#keys;
    if (this.#isUnderWay('positions'))
      void readAfresh(this.cache, positions, () => this.refetch.positions({ cancelRefetch: false }));
    else this.#readTogether.ask();
  }

  /** Answers the position's row after the fill, if the fill has changed it. */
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
    // A trade may fall between the answers of the two books, though they are asked for together.
    const isAllKnown = this.#carried.unitsOf(fill.tradingSymbol, fill.side) !== undefined;
    return isAllKnown ? this.#writeUnshown(fill) : this.#addToPosition(fill);
  }

  /**
   * Of a fill that the positions may hold already: what they lack of it by the trade book and the stream. Their broker may
   * be behind with them alone.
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

  /** The event of a trade may be lost with the line, and the broker's positions may be late. */
  #showListed(): void {
    const news = this.#told.takeNews();
    const isFirst = !this.#isDayKnown;
    this.#isDayKnown ||= !this.isMissing('tradeBook');
    // The first answer tells of the whole day, and the positions are read with it.
    if (isFirst || this.unread.has('tradeBook')) return;
    if (news.length > 0) this.expectTrade();
    for (const fill of news) if (fill.price > 0) this.#writeUnshown(fill);
  }

  /** The positions in a fill's option, if any are found: there may be hundreds, and fills come in bursts. */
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

  /** Whether the trade book has told of a fill before its event: positions that were read as late hold it. */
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

  /** An order where only messages about positions tell of its fills. */
  hearOrder(order: ReportedOrder): void {
    const quantity = this.format.positionMessages ? this.unheardOf(order) : 0;
    if (quantity <= 0) return;
    this.#count(order.row, quantity);
    this.#heard.add({ ...order, quantity });
  }

  /** What an order has filled beyond the fills that the account is known to hold. */
  unheardOf(order: ReportedOrder): number {
    return order.quantity - order.unfilled - this.#heldOf(order);
  }

  /**
   * What the account held for an order to close, before the last units that the order has filled. Of these units the
   * trade book and the stream lack the unheard ones. A trade whose copy is still owed counts as a later one. In doubt
   * it is less: an entry closes as well, but an exit that finds nothing to close is lost.
   */
  closableBefore(order: ReportedOrder, units: number, unheard: number, copies: OtherCopies): number {
    const held = this.#heard.heldOf(order.tradingSymbol);
    if (!held) return 0;
    const traded = { BUY: held.closedBuyQuantity, SELL: held.closedSellQuantity };
    const others = this.#tradedBeside(order, copies);
    // The trade book may be ahead of the positions: then these do not hold all that it lists.
    const holdsOf = (later: number, side: Side) => Math.min(later, traded[side] - others[side].copied);
    const [side, opposite, left]: [Side, Side, number] =
      order.side === 'BUY' ? ['BUY', 'SELL', -held.netQuantity] : ['SELL', 'BUY', held.netQuantity];
    const closed = holdsOf(Math.max(units - unheard, 0) + others[side].owed, side);
    const opened = Math.max(holdsOf(others[opposite].owed, opposite), 0);
    // What has closed a position that the filter hides is none itself.
    const hidden = hiddenUnits(this.cache, this.account).get(order.tradingSymbol) ?? 0;
    const unseen = Math.min(0, side === 'BUY' ? -hidden : hidden);
    return Math.max(left + unseen + closed - opened + others[opposite].early - others[side].early, 0);
  }

  /** What the other orders of the option have filled, as far as it is known, and the early copies beyond that. */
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

  /** The day's orders, each with all that the order book or the stream has told of its fills. */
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
   * The units that have been carried in, or that the trade book and the stream tell of, beyond those positions. In doubt it is
   * less.
   */
  #toldBeyond(positions: unknown, option: TradingSymbol, side: Side): number {
    // Both are read with the instrument lists.
    if (!option || !loadedInstruments()) return 0;
    const units = (this.#carried.unitsOf(option, side) ?? 0) + this.#told.unitsOf(option, side);
    return units - tradedIn(this.account.brokerName, positions, option)[side];
  }

  /** What an order is called in its trades: that may be another id than it goes by itself. */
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
      // Fills are copied one by one, orders as a whole.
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
   * Where no event tells what an account holds, its positions are also read while its orders go on changing. A reading
   * that is under way comes to its end.
   */
  #positionsMeanwhile(delay: number) {
    const { fills, positionMessages } = this.format;
    if (fills || positionMessages) return undefined;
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
    // It would break off the reading that is to tell of the whole day.
    const isAwaited = this.unread.has(book as DayBook) && this.#isUnderWay(book);
    if (isAwaited) return;
    const entry = this.cache.getQueryData(this.#keys[book]);
    const before = place.rowsOf(entry?.data);
    const rows = change(before);
    if (!rows?.length || rows === before) return;
    overwriteAsItIs(this.cache, this.#keys[book], { ...entry, data: place.withRows(entry?.data, rows) });
  }
}
