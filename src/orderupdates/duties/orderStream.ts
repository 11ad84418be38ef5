import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { reconcileIsResetKey, reconcileIsResetNowKey } from '../../execution';
import {
  type CustomBuyInput,
  type CustomSellInput,
  hedgesInTheWay,
  isStopped,
  namesOf,
  notifyThrottled,
  type OrderLatencyStore,
} from '../../execution/page';
import {
  countOutsideTrade,
  isBeforeExitOfAll,
  noteReason,
  noteRefusal,
  quantityUnsent,
} from '../../execution/reports';
import { debounce } from '../../marketdata';
import {
  type BrokerAccount,
  brokerAccountsKey,
  netQuantityIn,
  type PositionsStoryRow,
  pause,
  positionsStoryKey,
  readOrderTag,
  type TradingSymbol,
  userSettingsKey,
  utcDay,
  within,
} from '../../model';
import { logError } from '../../shell/logging/page';
import { CachedBooks, type DayBook, type ListedBook, type Refetch } from '../books/cachedBooks';
import type { BrokerRow } from '../brokerRows';
import { slTargetKey } from '../keys';
import { isTooFar } from '../stopLossOrder';
import { errorNoticeOf, type OrderDesk, tellRefusal } from './changes';
import { MarketLimitChase } from './chase';
import { FamilyCopies, isForFamily, isPrimary } from './copies';
import { decideFollowUp, sellsAgain } from './followUp';
import { type Book, type Fill, type ReportedOrder, type StreamFormat, wasTakenBack } from './format';
import { LatencyLog } from './latencyLog';
import { handOverOrders, lendOrders } from './lentOrders';
import {
  isFirstEnd,
  isFirstFill,
  isOutdated,
  memoryOf,
  noteOpen,
  type StreamMemory,
  takeMove,
} from './memory';
import {
  after,
  endOrder,
  isExitOrder,
  isOutsideTrade,
  isRepeated,
  NOT_LISTED,
  ownPriceOf,
  prepareOrder,
  reportOmitted,
} from './placeReported';
import { PriceRuleExits } from './priceRuleExits';
import { decideAftermath, rejectionText } from './retries';
import { logSocket } from './socketLog';
import { noteStop, stopsOfLastPage } from './stopsOfLastPage';

/** What a stream uses of the page that it runs in. */
export interface StreamPage {
  cache: QueryClient;
  latency: OrderLatencyStore;
  /** Keeps the rule engines from acting while positions are moving. */
  holdEngines(): void;
  sell(order: CustomSellInput): void;
  buy(order: CustomBuyInput): void;
  /** Brings the stop-loss orders at the primary's broker in line with its positions. */
  syncStopOrders(): void;
  refetch: Record<Book, Refetch>;
}

const STOP_ORDER_PAUSE_MS = 1000;
const BOOKS_PATIENCE_MS = 2000;
const READ_AGAIN_MS = 2000;
/** How long a reconcile waits for the books, and then for the event of a fill that they show. */
const RECONCILE_PATIENCE_MS = 5000;
const EVENT_PATIENCE_MS = 2000;
const EVENT_LOOK_MS = 50;

interface EndedOrder {
  isExit: boolean;
  /**
   * The order is not placed again. Either it was an entry and an exit of everything came after it, or the page was open
   * overnight and does not know the order: that may be an exit of yesterday, which has been sent anew since.
   */
  isFinal: boolean;
  /** The order was an exit that is still owed, and its standing notice says why it has failed. */
  isTold: boolean;
  /** Why the broker or the exchange has ended the order; absent if it filled, or if the trader may have cancelled it. */
  failure?: string;
  ownPrice?: number;
}

/** Whether an exit of everything came after the order. */
const isCalledOff = (order: ReportedOrder, { cache, account }: OrderDesk): boolean =>
  order.side !== undefined && isBeforeExitOfAll(cache, account.id, { ...order, side: order.side });

/**
 * Answers the order and trade events of one account. Its books and positions follow at once. What an event asks for is
 * ordered once, however often the event comes. The broker's format says which duties the stream performs.
 */
export class OrderStream {
  readonly #memory: StreamMemory;
  readonly #latency: LatencyLog;
  readonly #books: CachedBooks;
  readonly #copies: FamilyCopies;
  readonly #chase = new MarketLimitChase(() => this.#desk);
  readonly #priceRules = new PriceRuleExits(() => this.#desk);
  readonly #stopOrders = debounce(() => this.page.syncStopOrders(), STOP_ORDER_PAUSE_MS);
  readonly #takeBackOrders: () => void;
  /** The trade book's rows of the orders that had filled in part when the stream began. */
  #partlyFilled: BrokerRow[] = [];
  /** Stop losses at the broker that have filled between the last page and this one. */
  readonly #stopsFilledMeanwhile: ReportedOrder[] = [];
  /** The messages that wait for the day's books. Undefined once messages no longer wait. */
  #waiting: (() => void)[] | undefined;
  #patience: ReturnType<typeof setTimeout> | undefined;
  #stopAwaiting = () => {};
  /** Counts the connections that began or ended. Each stops the readings that an earlier one still repeats. */
  #line = 0;

  constructor(
    private readonly mounted: BrokerAccount,
    private readonly format: StreamFormat,
    private readonly page: StreamPage,
  ) {
    this.#memory = memoryOf(page.cache, mounted.id);
    this.#latency = new LatencyLog(format.logging, page.latency);
    this.#books = new CachedBooks(page.cache, mounted, format, page.refetch);
    this.#copies = new FamilyCopies(
      () => this.#desk,
      this.#books,
      () => this.#isDayUnread,
    );
    this.#takeBackOrders = lendOrders(() => this.#desk, this.#books);
  }

  updatedOrder(message: unknown): void {
    this.#take(message, (row) => this.#takeOrder(row));
  }

  updatedTrade(message: unknown): void {
    this.#take(message, (row) => {
      const fill = this.format.fills?.read?.(row);
      if (fill) this.#takeFill(fill);
    });
  }

  /** A message may repeat one that an earlier page has answered, so it waits a while for the day's books. */
  #take(message: unknown, answer: (row: BrokerRow) => void): void {
    const row = this.#receive(message);
    if (!row) return;
    if (this.#waiting) {
      this.#books.expectTrade();
      this.#waiting.push(() => answer(row));
    } else answer(row);
  }

  #takeOrder(row: BrokerRow): void {
    this.#log('updatedOrder', row);
    const order = this.format.readOrder(row);
    if (!order.isCarried) return;
    if (order.isDoubtful) this.#hearDoubtful(order);
    else this.#answer(order);
    this.#books.hearOrder(order);
  }

  updatedPosition(message: unknown): void {
    const { positionMessages } = this.format;
    if (positionMessages) {
      const row = this.#receive(message);
      if (!row || !positionMessages.isCarried(row)) return;
      this.#books.expectTrade();
      this.#books.writePosition(row);
    }
    this.#books.readLaterAfter('position');
  }

  /** To be called for every change of the order book. */
  chaseMarketLimitOrders(): void {
    void this.#chase.pass();
  }

  /**
   * To be called for a stream that begins before the day's books have been read. If they take too long, the positions
   * follow the messages without them, and notices name what is not copied or placed.
   */
  awaitDay(): void {
    for (const book of this.#dayBooks) this.#books.unread.add(book);
    this.#waiting = [];
    this.#patience = setTimeout(() => this.#workOff(), BOOKS_PATIENCE_MS);
    this.#stopAwaiting = this.#books.onAnswer((book) => this.#rememberDay(book));
  }

  /**
   * Notes the orders or trades of one of the day's books as answered. An earlier page has answered them, and a broker
   * may tell of all of them once more.
   */
  #rememberDay(book: DayBook): void {
    if (!this.#books.unread.has(book) || this.#books.isMissing(book)) return;
    this.#books.unread.delete(book);
    if (book === 'tradeBook') this.#rememberTrades();
    else this.#rememberOrders();
    const isWhole = this.#books.unread.size === 0;
    if (isWhole) this.#stopAwaiting();
    if (isWhole || !this.#waiting) this.#workOff();
  }

  #workOff(): void {
    for (const order of this.#stopsFilledMeanwhile.splice(0)) {
      this.#copies.copyStop(order);
      noteStop(this.#desk.cache, order);
    }
    const waiting = this.#waiting ?? [];
    this.#waiting = undefined;
    for (const answer of waiting) {
      try {
        answer();
      } catch (failure) {
        logError('An order event could not be handled', { failure: String(failure) });
      }
    }
  }

  /** Reads all books again. Answers whether the orders and the positions are the broker's own now. */
  async refresh(): Promise<boolean> {
    const { orderBook, positions } = this.#books.readAll();
    return (await Promise.all([orderBook, positions])).every(Boolean);
  }

  lacks(tradingSymbol: TradingSymbol): boolean {
    return this.#books.lacks(tradingSymbol);
  }

  /** To be called for each new connection, because nobody has reported what happened without one. */
  async joined(): Promise<void> {
    const line = ++this.#line;
    this.#books.expectTrade();
    const readings = this.#books.readAll();
    const catchUpWith = async (book: ListedBook): Promise<void> => {
      for (let reading = readings[book]; !(await reading); reading = this.#books.read(book)) {
        await pause(READ_AGAIN_MS);
        if (line !== this.#line) return;
      }
      if (book === this.#copiedBook) this.#copies.reportMissed();
    };
    await Promise.all([...this.#dayBooks, 'positions' as const].map(catchUpWith));
  }

  /** Gives late events of the primary a moment to be copied, then gives up the copies that are still owed. */
  async catchUp(): Promise<void> {
    if (!this.format.duties.copies || this.#isDayUnread || !isPrimary(this.#desk)) return;
    const readings = this.#books.readAll();
    const books = Promise.all([readings.orderBook, readings[this.#copiedBook]]);
    const [hasOrders, hasCopied] = await within(RECONCILE_PATIENCE_MS, books).catch(() => []);
    for (let waited = 0; this.#copies.hasUnheard && waited < EVENT_PATIENCE_MS; waited += EVENT_LOOK_MS)
      await pause(EVENT_LOOK_MS);
    if (hasCopied) this.#copies.reportMissed();
    if (hasOrders) this.#copies.reportOpenParts();
  }

  /** Orders that are due in a moment still go out. */
  end(): void {
    this.#line += 1;
    clearTimeout(this.#patience);
    this.#stopAwaiting();
    this.#stopOrders.cancel();
    this.#takeBackOrders();
    for (const duty of [this.#books, this.#copies, this.#chase, this.#priceRules, this.#latency]) duty.end();
  }

  /** The account as the page knows it now; its session may be newer than the stream. */
  get #desk(): OrderDesk {
    const { cache } = this.page;
    const accounts = cache.getQueryData(brokerAccountsKey)?.data;
    const account = accounts?.find(({ id }) => id === this.mounted.id) ?? this.mounted;
    return { cache, account, format: this.format };
  }

  /** The book that shows what the family accounts are owed. */
  get #copiedBook() {
    return this.format.duties.copies === 'fills' ? 'tradeBook' : 'orderBook';
  }

  /** The books that tell of the events which an earlier page has answered. */
  get #dayBooks(): DayBook[] {
    return this.format.fills?.read ? ['orderBook', 'tradeBook'] : ['orderBook'];
  }

  #rememberOrders(): void {
    for (const order of this.#books.orders) {
      const isNews = isFirstEnd(this.#memory, order);
      noteOpen(this.#memory, order);
      if (this.format.duties.keepsStopOrders) this.#rememberStop(order, isNews);
    }
    void handOverOrders(this.#desk, this.#books);
  }

  #rememberStop(order: ReportedOrder, isNews: boolean): void {
    const desk = this.#desk;
    const isUnanswered = isNews && order.state === 'filled' && stopsOfLastPage(desk.cache).has(order.id);
    // The next page has to know of this stop loss until it is copied, so its end is not noted yet.
    if (isUnanswered && isForFamily(desk, 'orders', order.tag)) this.#stopsFilledMeanwhile.push(order);
    else noteStop(desk.cache, order);
  }

  #rememberTrades(): void {
    const { idOf, wholeOrderOf } = this.format.fills ?? {};
    this.#partlyFilled = this.#books.trades.filter((trade) => !idOf?.(trade) && wholeOrderOf?.(trade) === '');
    for (const trade of this.#books.trades) {
      if (idOf) this.#memory.seenTrades.add(idOf(trade));
      if (wholeOrderOf) this.#memory.settledOrders.add(wholeOrderOf(trade));
    }
  }

  /** Nothing is copied or placed again meanwhile, because an event may repeat one that an earlier page has answered. */
  get #isDayUnread(): boolean {
    return this.#books.unread.has('orderBook') || this.#books.unread.has(this.#copiedBook);
  }

  /** Every event holds off the reconciling and the rule engines, whatever it says. */
  #receive(message: unknown): BrokerRow | undefined {
    const { cache, holdEngines } = this.page;
    cache.setQueryData(reconcileIsResetKey, true);
    cache.setQueryData(reconcileIsResetNowKey, (flag) => !flag);
    holdEngines();
    if (typeof message !== 'string') return message as BrokerRow;
    try {
      return JSON.parse(message);
    } catch {
      console.error('Failed to parse trade JSON string:', message);
      return undefined;
    }
  }

  #answer(order: ReportedOrder): void {
    const desk = this.#desk;
    if (this.format.duties.keepsStopOrders) {
      this.#tellTooFar(order);
      noteStop(desk.cache, order);
    }
    noteOpen(this.#memory, order);
    const isNews = isFirstEnd(this.#memory, order);
    const wasExit = isNews && isExitOrder(desk, order);
    const isExit = wasExit === true;
    // Before `endOrder`, because an order without an answer is recognised by the units that it has open.
    const isFinal =
      (wasExit === undefined && this.#memory.beganOn !== utcDay()) ||
      (isNews && !isExit && isCalledOff(order, desk));
    // Asked at every message, because some orders are known only by their price until the trader changes it.
    const ownPrice = ownPriceOf(desk, order);
    const hasEnded = isNews && wasTakenBack(order);
    const failure = hasEnded ? endOrder(desk, order) : undefined;
    const { side, tradingSymbol } = order;
    // Noted also without a reason, as when the market does not fill it at once: a reconcile then repeats it less often.
    if (hasEnded && side) noteRefusal(desk.cache, desk.account.id, { side, tradingSymbol }, failure ?? '');
    if (isNews && order.state === 'cancelled') this.#copies.reportPartFill(order);
    const isTold = hasEnded && isExit && noteReason(desk.cache, desk.account.id, tradingSymbol, failure);
    // Counted before it is copied, because the family closes its share of what the primary holds without this trade.
    this.#countOutside(order);
    if (isForFamily(desk, 'orders', order.tag)) {
      this.#copies.copyOrder(order, { isNews, isTold });
      if (isNews && !isExit) this.#nameUnfilled(order, failure);
    } else this.#follow(order, { isNews, isExit, isFinal, isTold, failure, ownPrice });

    const { fills } = this.format;
    const filled = order.quantity - order.unfilled;
    if (filled > 0) this.#books.expectTrade();
    const unheard = () => this.#books.unheardOf(order);
    const fill = fills?.within?.(order, { isNews, unheard });
    if (fill) this.#takeFill(fill);
    // Where the end of an order stands for its fills, no trade message follows.
    const listed = filled - (fill?.quantity ?? 0);
    if (isNews && fills?.within && !fills.idOf && listed > 0) this.#books.writeListed(order, listed);
    // The trade message should follow, but may be lost with the line.
    if (filled > 0 && unheard() > 0) this.#books.readLaterAfter('fill');
  }

  #countOutside(order: ReportedOrder): void {
    const desk = this.#desk;
    const { tradingSymbol, side, quantity, unfilled } = order;
    if (quantity === unfilled || !side || !isOutsideTrade(desk, order)) return;
    const unshown = this.#books.lackingBy(order);
    countOutsideTrade(desk.cache, desk.account.id, { tradingSymbol, side, unshown });
  }

  /** Answers an order that may or may not be the program's own. If it is, nobody else tells of its rejection. */
  #hearDoubtful(order: ReportedOrder): void {
    this.#books.readLaterAfter('order');
    if (isFirstEnd(this.#memory, order) && order.state === 'rejected')
      this.#notify(order, rejectionText(order));
  }

  /** Answers an order that concerns this account alone. */
  #follow(order: ReportedOrder, { isNews, ...end }: { isNews: boolean } & EndedOrder): void {
    const { rearmsPriceRules, ignoresEndedOrders } = this.format.duties;
    if (rearmsPriceRules) this.#priceRules.hear(order);
    this.#latency.note(order);
    this.#latency.flushLater();
    if (ignoresEndedOrders && !isNews && this.#memory.endedOrders.has(order.id)) return;

    if (!isOutdated(this.#memory, order)) this.#books.writeOrder(order);
    this.#books.readLaterAfter('order');
    if (isNews) this.#answerEnd(order, end);
  }

  #answerEnd(order: ReportedOrder, { isExit, isFinal, isTold, failure, ownPrice }: EndedOrder): void {
    const { duties } = this.format;
    const { cache } = this.page;
    // An account that is being exited takes no retry, so the trader hears the broker's reason at once.
    const isOver = isFinal || isStopped(cache, this.mounted.id);
    const retries = isOver || this.#isDayUnread ? undefined : duties.retries;
    const settings = cache.getQueryData(userSettingsKey);
    const { retry, notice } = decideAftermath({ ...order, ownPrice }, { ...duties, retries }, settings);
    if (notice?.telling === 'unthrottled' && !isTold) tellRefusal(this.#desk, notice.text);
    else if (notice && !isTold) this.#notify(order, notice.text);
    else if (!retry && !isExit) this.#nameUnfilled(order, failure);
    if (!retry) return;

    const isClosing = isExit || (!readOrderTag(order.tag).isOwn && this.#onlyCloses(order));
    const isOwed = isExit && (isRepeated(this.#desk, order) ?? isTold);
    const again = {
      tag: retry.tag,
      quantity: isOwed ? this.#unsentOf(order) : order.unfilled,
      onFamily: false,
      isExit: isClosing,
      ownPrice,
    };
    const { place } = prepareOrder(() => this.#desk, order, again);
    const { repeatedOrders } = this.#memory;
    repeatedOrders.add(order.id);
    const repeat = async () => {
      if (!(await place())) repeatedOrders.delete(order.id);
    };
    const answered = new Promise<void>((resolve) => after(retry.afterMs, () => resolve(repeat())));
    if (duties.rearmsPriceRules) void this.#priceRules.awaitRetry(order, answered);
  }

  /**
   * Names an entry that the exchange has cancelled, or that was not to wait. Of several in one option only the first is
   * named, so no number is.
   */
  #nameUnfilled(order: ReportedOrder, failure?: string): void {
    const { state, unfilled, tag, side, tradingSymbol, reason } = order;
    const isImmediate = this.format.changeOf(order).modifiedTimeInForce === 'IOC';
    const isLost = state === 'cancelled' && unfilled > 0 && (failure || isImmediate);
    if (!isLost || !readOrderTag(tag).isOwn) return;
    const why = reason || 'IOC';
    this.#notify(order, `${side} ${tradingSymbol}: what was not filled at once is cancelled (${why})`);
  }

  /** How much of an owed exit is not sent again yet: `payExits` may be quicker than the news of the order's end. */
  #unsentOf({ tradingSymbol, side, unfilled }: ReportedOrder): number {
    const accountId = this.mounted.id;
    return side ? Math.min(unfilled, quantityUnsent(this.page.cache, { accountId, tradingSymbol, side })) : 0;
  }

  /** For an order from outside, which the trader may repeat there himself: its retry must not open anything. */
  #onlyCloses({ side, unfilled, tradingSymbol }: ReportedOrder): boolean {
    const story = this.page.cache.getQueryData(positionsStoryKey(this.mounted.id))?.data;
    const held = netQuantityIn(story, tradingSymbol);
    return unfilled <= (side === 'BUY' ? -held : held);
  }

  /** Notices of one option do not silence those of another. */
  #notify({ tradingSymbol, shownSymbol }: ReportedOrder, text: string): void {
    const option = tradingSymbol || shownSymbol;
    notifyThrottled(text, `stream ${this.mounted.id} ${option}`, errorNoticeOf(this.#desk));
  }

  #takeFill(fill: Fill): void {
    this.#log('updatedTrade', fill.row);
    if (this.#partlyFilled.some((row) => this.format.fills?.holdsPart?.(row, fill))) return;
    if (!fill.isCarried || !isFirstFill(this.#memory, fill)) return;
    this.#books.expectTrade();
    if (fill.copy && this.#memory.settledOrders.has(fill.copy.orderId)) {
      this.#books.readLaterAfter('fill');
      return;
    }

    const desk = this.#desk;
    if (this.format.duties.keepsStopOrders && isPrimary(desk)) this.#stopOrders.ask();
    const isCopied = isForFamily(desk, 'fills', fill.tag);
    if (isCopied) this.#copies.copyFill(fill);
    this.#placeFollowUp(fill, desk);
    const position = this.#books.writeFill(fill, isCopied);
    const [name, content] = this.format.logging.positionLine?.(fill, position) ?? [];
    if (name && content) this.#log(name, content);
    if (fill.unpatched !== 'unread') this.#books.readLaterAfter('fill');
  }

  #placeFollowUp(fill: Fill, desk: OrderDesk): void {
    const quantity = takeMove(this.#memory, desk.format.readOrder(fill.row).id, fill.quantity);
    if (quantity === 0 || !this.#followsUp(fill, desk)) return;
    const order = decideFollowUp({ ...fill, quantity }, desk.account);
    if (!order) return;
    const { priceRule } = readOrderTag(fill.tag);
    if (priceRule && isCalledOff(desk.format.readOrder(fill.row), desk)) return;
    // A price rule has already looked for hedges before its exit.
    const hedges = 'sell' in order && !priceRule ? this.#hedgesMetBy(order.sell) : [];
    if (this.#books.unread.size > 0)
      reportOmitted(desk, fill, 'was traded before the day’s orders could be read', 'followed up now');
    else if (!fill.tradingSymbol) reportOmitted(desk, fill, NOT_LISTED, 'followed up');
    else if (hedges.length > 0)
      reportOmitted(desk, fill, `would have closed your ${namesOf(hedges)}`, 'moved there');
    else if ('sell' in order) this.page.sell(order.sell);
    else this.page.buy(order.buy);
  }

  #hedgesMetBy({ tradingSymbol = '', orderQuantity }: CustomSellInput): PositionsStoryRow[] {
    const story = this.page.cache.getQueryData(positionsStoryKey(this.mounted.id))?.data ?? [];
    return hedgesInTheWay([{ tradingSymbol, action: 'SELL', netQuantity: orderQuantity }], story);
  }

  #followsUp({ tag }: Fill, desk: OrderDesk): boolean {
    return readOrderTag(tag).priceRule ? sellsAgain(desk) : this.format.duties.followsUp === 'all';
  }

  /** The exchange takes no stop loss so far from the market, so the program watches the level itself. */
  #tellTooFar(order: ReportedOrder): void {
    if (!isTooFar(order) || this.#memory.endedOrders.has(order.id)) return;
    const record = this.page.cache.getQueryData(slTargetKey('sl', order.instrumentId));
    if (record?.data.value) enqueueSnackbar('SL Limit Exceeded', errorNoticeOf(this.#desk));
  }

  #log(name: string, content: unknown): void {
    if (this.format.logging.positionLine)
      logSocket(`[${name}] :${this.mounted.id}: ${JSON.stringify(content)}`);
  }
}
