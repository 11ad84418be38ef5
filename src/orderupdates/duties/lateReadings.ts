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

/**
 * Has an account's positions read again while its broker may be behind with them: once a second as long as they lack a
 * trade, and once more when what he answers holds.
 */
export class LateReadings {
  readonly #memory: StreamMemory;
  readonly #soon: ReturnType<typeof debounce<[]>>;
  readonly #last: ReturnType<typeof debounce<[]>>;
  readonly #stopListening: () => void;
  /**
   * By side and option: what orders had filled beyond the positions when these held last. Some orders are of a product
   * that is not among them; below 0 it is what was carried in.
   */
  #beyond: Map<string, number> | undefined;
  /** The units that all orders of the day had filled when the books were looked at last. */
  #filled = 0;

  constructor(
    private readonly cache: QueryClient,
    private readonly account: Pick<BrokerAccount, 'id' | 'brokerName'>,
    private readonly ordersNow: () => ReportedOrder[],
    /** With the fills that only the stream has told of. */
    heardOrders: () => ReportedOrder[],
    readAgain: () => void,
  ) {
    this.#memory = memoryOf(cache, account.id);
    this.#memory.lacksFill = (positions, option) =>
      this.#isLacking(this.#filledBeyond(positions, heardOrders()), option);
    // While other answers keep coming, too.
    this.#soon = debounce(readAgain, READ_AGAIN_MS, { every: READ_AGAIN_MS, run: readAgain });
    this.#last = debounce(readAgain, LATE_MS);
    const books = [positionsKey(account.id), orderBookKey(account.id)].map(hashKey);
    this.#stopListening = cache.getQueryCache().subscribe((event) => {
      const isAnswer =
        event.type === 'updated' && event.action.type === 'success' && event.action.manual !== true;
      if (isAnswer && books.includes(event.query.queryHash)) this.#look();
    });
  }

  /** The account has traded, or may have while nobody told of it. */
  expect(): void {
    this.#memory.tradedAt = performance.now();
    this.#last.ask();
  }

  /** The units that have been traded on an order's side of its option and that the positions do not show yet. */
  lackingBy(order: ReportedOrder): number {
    const positions = this.cache.getQueryData(positionsKey(this.account.id));
    if (!positions) return 0;
    const isBeside = ({ id, side, tradingSymbol }: ReportedOrder) =>
      id !== order.id && side === order.side && tradingSymbol === order.tradingSymbol;
    const key = `${order.side} ${order.tradingSymbol}`;
    const beyond = this.#filledBeyond(positions.data, [...this.ordersNow().filter(isBeside), order]);
    return Math.max(0, (beyond.get(key) ?? 0) - (this.#beyond?.get(key) ?? 0));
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
    if (performance.now() >= this.#memory.tradedAt + LATE_MS) this.#beyond = beyond;
    // What an earlier page has traded may be lacking as well.
    this.#beyond ??= new Map([...beyond].filter(([, units]) => units < 0));
    return this.#isLacking(beyond, tradingSymbol);
  }

  #isLacking(beyond: Map<string, number>, tradingSymbol?: TradingSymbol): boolean {
    const isMeant = (key: string) => !tradingSymbol || key.endsWith(` ${tradingSymbol}`);
    return [...beyond].some(([key, units]) => isMeant(key) && units > (this.#beyond?.get(key) ?? 0));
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
  #filledBeyond(positions: unknown, orders = this.ordersNow()): Map<string, number> {
    const beyond = new Map<string, number>();
    const add = (side: string, option: string, units: number) =>
      beyond.set(`${side} ${option}`, (beyond.get(`${side} ${option}`) ?? 0) + units);
    for (const { isCarried, tradingSymbol, side, quantity, unfilled } of orders)
      if (isCarried && tradingSymbol && side) add(side, tradingSymbol, quantity - unfilled);
    for (const held of heldOptions(this.account.brokerName, positions)) {
      add('BUY', held.tradingSymbol, -held.closedBuyQuantity);
      add('SELL', held.tradingSymbol, -held.closedSellQuantity);
    }
    return beyond;
  }
}
