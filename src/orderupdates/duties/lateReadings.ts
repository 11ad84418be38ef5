import { hashKey, type QueryClient } from '@tanstack/react-query';
import { orderBookKey } from '../../execution';
import { debounce } from '../../marketdata';
import type { BrokerAccount, TradingSymbol } from '../../model';
import { loadedInstruments } from '../../model/page';
import { positionsKey } from '../keys';
import { heldOptions } from '../positions/heldOptions';
import { LATE_MS } from '../positions/newestPositions';
import type { ReportedOrder } from './format';
import { memoryOf, type StreamMemory } from './memory';

const READ_AGAIN_MS = 1000;
/** A trade may be in the positions for so long before it is in the order book. */
const ORDERS_LATE_MS = 1000;

type SidedOption = Pick<ReportedOrder, 'side' | 'tradingSymbol'>;
const SIDES = ['BUY', 'SELL'] as const;
type Side = (typeof SIDES)[number];

/** By option: the units that orders have filled on each side beyond what the positions show. */
type Beyond = Map<TradingSymbol, Record<Side, number>>;

/**
 * Has an account's positions read again while its broker may be behind with them: once a second as long as they lack a
 * trade, and once more, with the orders, when what he answers holds.
 */
export class LateReadings {
  readonly #memory: StreamMemory;
  readonly #soon: ReturnType<typeof debounce<[]>>;
  readonly #last: ReturnType<typeof debounce<[]>>;
  readonly #stopListening: () => void;
  /**
   * As it was when the positions held last. Not all orders are listed there; below 0 it is what was carried in, where the
   * positions do not tell that.
   */
  readonly #beyond: Beyond = new Map();
  /** Where the positions show more than that: how it stands, and since when. Nobody may have told of a trade yet. */
  readonly #ahead = new Map<string, { units: number; since: number }>();
  /** Whether the positions are the broker's own answer. What the page has written into them proves nothing. */
  #isAnswer = false;
  #ordersAskedAt = Number.NEGATIVE_INFINITY;
  /** When the order book was asked for that stands in the cache. */
  #ordersReadAt = Number.NEGATIVE_INFINITY;
  /** The units that all orders of the day had filled when the books were looked at last. */
  #filled = 0;

  constructor(
    private readonly cache: QueryClient,
    private readonly account: Pick<BrokerAccount, 'id' | 'brokerName'>,
    private readonly ordersNow: () => ReportedOrder[],
    /** Those of one option or of all, with the fills that only the trade book or the stream has told of. */
    private readonly heardOrders: (tradingSymbol?: TradingSymbol) => ReportedOrder[],
    readPositions: () => void,
    readOrders: () => void,
  ) {
    this.#memory = memoryOf(cache, account.id);
    this.#memory.lacksFill = (positions, option) =>
      this.#isLacking(this.#filledBeyond(positions, heardOrders(option)), option);
    // While other answers keep coming, too.
    this.#soon = debounce(readPositions, READ_AGAIN_MS, { every: READ_AGAIN_MS, run: readPositions });
    this.#last = debounce(() => {
      readOrders();
      readPositions();
    }, LATE_MS);
    const [positions, orders] = [positionsKey(account.id), orderBookKey(account.id)].map(hashKey);
    this.#stopListening = cache.getQueryCache().subscribe((event) => {
      if (event.type !== 'updated') return;
      const { action, query } = event;
      const areOrders = query.queryHash === orders;
      if (!areOrders && query.queryHash !== positions) return;
      if (areOrders && action.type === 'fetch') this.#ordersAskedAt = performance.now();
      if (!areOrders && action.type === 'success') this.#isAnswer = !action.manual && !action.data?.isBehind;
      if (action.type !== 'success' || action.manual) return;
      if (areOrders) this.#ordersReadAt = this.#ordersAskedAt;
      this.#look();
    });
  }

  /** The account has traded, or may have while nobody told of it. */
  expect(): void {
    this.#memory.tradedAt = performance.now();
    this.#last.ask();
  }

  /** The units that have been traded on an order's side of its option and that the positions do not show yet. */
  lackingBy(order: ReportedOrder): number {
    const isBeside = ({ id, side, tradingSymbol }: ReportedOrder) =>
      id !== order.id && side === order.side && tradingSymbol === order.tradingSymbol;
    return this.#unshownOf(order, [...this.ordersNow().filter(isBeside), order]);
  }

  /** The same for a fill, by all that is known of the orders. */
  unshownOf(fill: SidedOption): number {
    return this.#unshownOf(fill, this.heardOrders(fill.tradingSymbol));
  }

  /** Whether the positions show just what the orders have filled, with this fill. */
  isShown(fill: SidedOption): boolean {
    return this.#beyondLast(fill, this.heardOrders(fill.tradingSymbol)) === 0;
  }

  #unshownOf(fill: SidedOption, orders: ReportedOrder[]): number {
    return Math.max(0, this.#beyondLast(fill, orders));
  }

  /** What the orders have filled beyond the positions, less what it was when these held last. */
  #beyondLast({ side, tradingSymbol }: SidedOption, orders: ReportedOrder[]): number {
    const positions = this.cache.getQueryData(positionsKey(this.account.id));
    if (!positions || !side) return 0;
    const beyond = this.#filledBeyond(positions.data, orders);
    const unitsIn = (units: Beyond) => units.get(tradingSymbol)?.[side] ?? 0;
    return unitsIn(beyond) - unitsIn(this.#beyond);
  }

  end(): void {
    this.#stopListening();
    this.#soon.cancel();
    this.#last.cancel();
  }

  /**
   * Whether the day's orders, of one option or of any, have filled more than the positions show: then these are older than
   * the order book.
   */
  areLacking(tradingSymbol?: TradingSymbol): boolean {
    const positions = this.cache.getQueryData(positionsKey(this.account.id));
    // Both are read with the instrument lists.
    if (!positions || !this.cache.getQueryData(orderBookKey(this.account.id)) || !loadedInstruments())
      return false;
    const beyond = this.#filledBeyond(positions.data);
    for (const option of this.#beyond.keys())
      if (!beyond.has(option)) beyond.set(option, { BUY: 0, SELL: 0 });
    if (this.#isAnswer)
      for (const [option, units] of beyond) for (const side of SIDES) this.#learn(option, side, units[side]);
    return this.#isLacking(beyond, tradingSymbol);
  }

  /** Of what the positions show beyond the orders, only a later order book tells that it was carried in. */
  #learn(option: TradingSymbol, side: Side, units: number): void {
    const before = this.#beyond.get(option);
    const known = before?.[side] ?? 0;
    if (units === known && this.#ahead.size === 0) return;
    const now = performance.now();
    const key = `${side} ${option}`;
    const ahead = this.#ahead.get(key);
    if (units < (ahead?.units ?? known)) {
      this.#ahead.set(key, { units, since: now });
      return;
    }
    const isConfirmed = ahead?.units === units && this.#ordersReadAt > ahead.since + ORDERS_LATE_MS;
    const areCaughtUp = now >= this.#memory.tradedAt + LATE_MS;
    if (isConfirmed || (areCaughtUp && ahead?.units !== units))
      this.#beyond.set(option, { BUY: 0, SELL: 0, ...before, [side]: units });
    else if (units < known) return;
    this.#ahead.delete(key);
  }

  #isLacking(beyond: Beyond, tradingSymbol?: TradingSymbol): boolean {
    const isBehind = (option: TradingSymbol, side: Side, units: number) =>
      units > (this.#beyond.get(option)?.[side] ?? 0) ||
      (this.#ahead.size > 0 && units > (this.#ahead.get(`${side} ${option}`)?.units ?? units));
    for (const [option, { BUY, SELL }] of beyond) {
      if (tradingSymbol && option !== tradingSymbol) continue;
      if (isBehind(option, 'BUY', BUY) || isBehind(option, 'SELL', SELL)) return true;
    }
    return false;
  }

  #look(): void {
    const filled = this.ordersNow().reduce((sum, { quantity, unfilled }) => sum + quantity - unfilled, 0);
    // While a line is silent only the order book tells of trades.
    if (filled > this.#filled) this.expect();
    this.#filled = filled;
    const isBehind = this.cache.getQueryData(positionsKey(this.account.id))?.isBehind;
    if (isBehind || this.areLacking()) this.#soon.ask();
  }

  /** Not every stream tells of fills; the order book does. */
  #filledBeyond(positions: unknown, orders = this.ordersNow()): Beyond {
    const beyond: Beyond = new Map();
    const add = (option: TradingSymbol, bought: number, sold: number) => {
      const units = beyond.get(option);
      if (!units) beyond.set(option, { BUY: bought, SELL: sold });
      else {
        units.BUY += bought;
        units.SELL += sold;
      }
    };
    for (const { isCarried, isUnshown, tradingSymbol, side, quantity, unfilled } of orders) {
      const filled = quantity - unfilled;
      if (isCarried && !isUnshown && tradingSymbol && side)
        add(tradingSymbol, side === 'BUY' ? filled : 0, side === 'SELL' ? filled : 0);
    }
    for (const held of heldOptions(this.account.brokerName, positions)) {
      const { boughtToday = held.closedBuyQuantity, soldToday = held.closedSellQuantity } = held;
      add(held.tradingSymbol, -boughtToday, -soldToday);
    }
    return beyond;
  }
}
