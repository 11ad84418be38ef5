import { hashKey, type QueryClient } from '@tanstack/react-query';
import { LATE_POSITIONS_MS, orderBookKey } from '../../execution';
import { debounce } from '../../marketdata';
import { type BrokerAccount, type Side, type TradingSymbol, utcDay } from '../../model';
import { loadedInstruments } from '../../model/page';
import type { ReportedOrder } from '../duties/format';
import { memoryOf, type StreamMemory } from '../duties/memory';
import { positionsKey } from '../keys';
import { heldOptions } from '../positions/heldOptions';

const READ_AGAIN_MS = 1000;
/** For a broker who is late for longer than usual. */
const READ_SELDOM_MS = 5000;
/** A page's first positions may lack a trade of the last page, and what was carried in hides that. */
const READ_AFTER_START_MS = 3000;

/** By option: the units that orders have filled on each side beyond what the positions show. */
type Beyond = Map<TradingSymbol, { BUY: number; SELL: number }>;

/** What `LateReadings` uses of an account's books. */
interface LateBooks {
  orders(): ReportedOrder[];
  /** The day's orders, also with the fills of which only the stream has told. */
  heardOrders(): ReportedOrder[];
  /** Whether more is known to have been traded in an option than `positions` show. */
  isListedBeyond(positions: unknown, tradingSymbol: TradingSymbol): boolean;
  /** The units that the trade book and the stream have told of, on both sides of an option. */
  toldUnits(tradingSymbol: TradingSymbol): number;
  readAgain(): void;
  readSettled(): void;
}

/**
 * Has an account's positions read again while its broker may be behind with them: once a second as long as they lack a
 * trade, less often if that lasts, and a last time when he has usually caught up.
 */
export class LateReadings {
  readonly #memory: StreamMemory;
  readonly #soon: ReturnType<typeof debounce<[]>>;
  readonly #seldom: ReturnType<typeof debounce<[]>>;
  readonly #afterStart: ReturnType<typeof debounce<[]>>;
  readonly #last: ReturnType<typeof debounce<[]>>;
  readonly #stopListening: () => void;
  /**
   * The normal difference, noted when the positions last lacked nothing. It is above 0 for orders of a product that the
   * positions leave out, and below 0 for what was carried in.
   */
  #beyond: Beyond | undefined;
  /**
   * By option: the units that orders had filled, the units of the trades that were told, and when one of the two last
   * grew. The day is kept too, because a page's clock may stand still overnight.
   */
  readonly #traded = new Map<TradingSymbol, { filled: number; told: number; since: number; day: string }>();
  /** The units that the day's orders had filled at the last look. Undefined until the order book has come. */
  #filled: number | undefined;

  constructor(
    private readonly cache: QueryClient,
    private readonly account: Pick<BrokerAccount, 'id' | 'brokerName'>,
    private readonly books: LateBooks,
  ) {
    const { heardOrders, isListedBeyond, readAgain, readSettled } = books;
    this.#memory = memoryOf(cache, account.id);
    this.#memory.lacksFill = (positions, option) =>
      this.#isLacking(this.#filledBeyond(positions, heardOrders()), option) ||
      (option !== undefined && isListedBeyond(positions, option) && this.#mayLack(option));
    this.#memory.unitsLacking = (positions, option, side) =>
      this.#unitsBeyond(this.#filledBeyond(positions, heardOrders()), option, side);
    this.#memory.priceOfLast = (units, option, side) => {
      const isMeant = (order: ReportedOrder) =>
        order.isCarried && order.tradingSymbol === option && order.side === side;
      const orders = heardOrders().filter(isMeant);
      orders.sort((one, other) => one.placedAt.localeCompare(other.placedAt));
      let [left, value] = [units, 0];
      for (const order of orders.toReversed()) {
        const taken = Math.min(left, order.quantity - order.unfilled);
        left -= taken;
        value += taken * order.averagePrice;
      }
      return value / (units - left) || 0;
    };
    // Also reads while further answers keep coming and put the reading off.
    const again = (every: number) => debounce(readAgain, every, { every, run: readAgain });
    this.#soon = again(READ_AGAIN_MS);
    this.#seldom = again(READ_SELDOM_MS);
    this.#afterStart = debounce(readAgain, READ_AFTER_START_MS);
    this.#last = debounce(readSettled, LATE_POSITIONS_MS.usual);
    const watched = [positionsKey(account.id), orderBookKey(account.id)].map(hashKey);
    this.#stopListening = cache.getQueryCache().subscribe((event) => {
      const isAnswer =
        event.type === 'updated' && event.action.type === 'success' && event.action.manual !== true;
      if (!isAnswer || !watched.includes(event.query.queryHash)) return;
      if (event.query.queryHash === watched[1]) this.#noteCarriedIn();
      this.#look();
    });
  }

  /** Notes that the account has traded, or may have traded without an event. */
  expect(): void {
    this.#memory.tradedAt = performance.now();
    this.#last.ask();
  }

  /** The units traded on an order's side of its option that the account's story does not show yet. */
  lackingBy(order: ReportedOrder): number {
    const { positionsOfStory } = this.#memory;
    const positions = positionsOfStory ?? this.cache.getQueryData(positionsKey(this.account.id))?.data;
    const { side, tradingSymbol } = order;
    if (!positions || !side) return 0;
    const isBeside = (other: ReportedOrder) =>
      other.id !== order.id && other.side === side && other.tradingSymbol === tradingSymbol;
    const beyond = this.#filledBeyond(positions, [...this.books.orders().filter(isBeside), order]);
    return this.#unitsBeyond(beyond, tradingSymbol, side);
  }

  end(): void {
    this.#stopListening();
    this.#soon.cancel();
    this.#seldom.cancel();
    this.#afterStart.cancel();
    this.#last.cancel();
  }

  /**
   * Whether the day's orders have filled more than the positions show, in one option or in any. The positions are then
   * older than the order book.
   */
  areLacking(tradingSymbol?: TradingSymbol): boolean {
    const positions = this.cache.getQueryData(positionsKey(this.account.id));
    // Neither orders nor positions can be read without the instrument lists.
    if (!positions || !this.cache.getQueryData(orderBookKey(this.account.id)) || !loadedInstruments())
      return false;
    const beyond = this.#filledBeyond(positions.data);
    // The positions may also lack a trade of an earlier page, so at first only what was carried in counts as normal.
    this.#beyond ??= new Map(
      [...beyond].map(([option, { BUY, SELL }]) => [
        option,
        { BUY: Math.min(0, BUY), SELL: Math.min(0, SELL) },
      ]),
    );
    for (const [option, { BUY, SELL }] of beyond) {
      const before = this.#beyond.get(option) ?? { BUY: 0, SELL: 0 };
      const most = { BUY: Math.max(before.BUY, BUY), SELL: Math.max(before.SELL, SELL) };
      if (!this.#mayLack(option)) this.#beyond.set(option, most);
    }
    return this.#isLacking(beyond, tradingSymbol);
  }

  /**
   * Takes what the positions show beyond the orders for carried in. Only an answer with the order book allows that:
   * before it, the book may lack an order that the positions already show.
   */
  #noteCarriedIn(): void {
    const positions = this.cache.getQueryData(positionsKey(this.account.id));
    if (!positions || !this.#beyond) return;
    for (const [option, units] of this.#filledBeyond(positions.data))
      if (!this.#mayLack(option)) this.#beyond.set(option, units);
  }

  #unitsBeyond(beyond: Beyond, option: TradingSymbol, side: Side): number {
    const unitsIn = (units?: Beyond) => units?.get(option)?.[side] ?? 0;
    return Math.max(0, unitsIn(beyond) - unitsIn(this.#beyond));
  }

  #isLacking(beyond: Beyond, tradingSymbol?: TradingSymbol): boolean {
    for (const [option, { BUY, SELL }] of beyond) {
      const before = this.#beyond?.get(option);
      const isBehind = BUY > (before?.BUY ?? 0) || SELL > (before?.SELL ?? 0);
      if (isBehind && (!tradingSymbol || option === tradingSymbol) && this.#mayLack(option)) return true;
    }
    return false;
  }

  /**
   * Whether positions may still lack a trade of the option: only for a while after its last one. A trade that they
   * never show was annulled, or its position was converted to another product.
   */
  #mayLack(option: TradingSymbol, filled = 0): boolean {
    const [now, today] = [performance.now(), utcDay()];
    const told = this.books.toldUnits(option);
    const known = this.#traded.get(option);
    const isOfToday = known?.day === today;
    // The order book may be yesterday's until the morning, while the count of told trades starts anew with the day.
    if (known && filled <= known.filled && told <= (isOfToday ? known.told : 0))
      return isOfToday && now < known.since + LATE_POSITIONS_MS.busy;
    const most = Math.max(filled, isOfToday ? known.filled : 0);
    this.#traded.set(option, { filled: most, told, since: now, day: today });
    return true;
  }

  #look(): void {
    const filled = this.books.orders().reduce((sum, { quantity, unfilled }) => sum + quantity - unfilled, 0);
    // While a line is silent only the order book tells of trades.
    if (filled > (this.#filled ?? 0)) this.expect();
    if (filled > 0 && this.#filled === undefined) this.#afterStart.ask();
    if (this.cache.getQueryData(orderBookKey(this.account.id))) this.#filled = filled;
    const isBehind = this.cache.getQueryData(positionsKey(this.account.id))?.isBehind;
    if (!isBehind && !this.areLacking()) return;
    const isYoung = performance.now() < this.#memory.tradedAt + LATE_POSITIONS_MS.usual;
    (isYoung ? this.#soon : this.#seldom).ask();
  }

  /** What orders have filled beyond `positions`, judged by the order book, because not every stream tells of fills. */
  #filledBeyond(positions: unknown, orders = this.books.orders()): Beyond {
    const beyond: Beyond = new Map();
    const add = (option: TradingSymbol, bought: number, sold: number) => {
      const units = beyond.get(option);
      if (!units) beyond.set(option, { BUY: bought, SELL: sold });
      else {
        units.BUY += bought;
        units.SELL += sold;
      }
    };
    for (const { isCarried, tradingSymbol, side, quantity, unfilled } of orders) {
      const filled = quantity - unfilled;
      if (isCarried && tradingSymbol && side)
        add(tradingSymbol, side === 'BUY' ? filled : 0, side === 'SELL' ? filled : 0);
    }
    for (const [option, { BUY, SELL }] of beyond) this.#mayLack(option, BUY + SELL);
    for (const held of heldOptions(this.account.brokerName, positions))
      add(held.tradingSymbol, -held.closedBuyQuantity, -held.closedSellQuantity);
    return beyond;
  }
}
