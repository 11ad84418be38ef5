import { hashKey, type QueryClient } from '@tanstack/react-query';
import type { BrokersAlias, TradingSymbol } from '../../model';
import type { BrokerRow } from '../brokerRows';
import type { HeldOption } from '../positions/format';
import { heldOptions } from '../positions/heldOptions';
import { positionsFormats } from '../positions/table';
import type { Fill } from './format';

/** Requests that begin within so many milliseconds see the same trades. */
const TOGETHER_MS = 20;
/** No broker's positions are further behind its trades. */
const BELIEVED_AFTER_MS = 10_000;
export const READ_AGAIN_MS = 500;

type Held = Pick<HeldOption, 'netQuantity' | 'closedBuyQuantity' | 'closedSellQuantity'>;
type WatchedBook = 'positions' | 'tradeBook';
type Keys = Record<WatchedBook, readonly unknown[]>;

interface Filled {
  tradingSymbol: TradingSymbol;
  side: Fill['side'];
  units: number;
}

const NOTHING: Held = { netQuantity: 0, closedBuyQuantity: 0, closedSellQuantity: 0 };

const isSame = (one: Held, other: Held): boolean =>
  one.netQuantity === other.netQuantity &&
  one.closedBuyQuantity === other.closedBuyQuantity &&
  one.closedSellQuantity === other.closedSellQuantity;

const withFill = (held: Held, { side, quantity }: Pick<Fill, 'side' | 'quantity'>): Held => {
  const [bought, sold] = side === 'BUY' ? [quantity, 0] : [0, quantity];
  return {
    netQuantity: held.netQuantity + bought - sold,
    closedBuyQuantity: held.closedBuyQuantity + bought,
    closedSellQuantity: held.closedSellQuantity + sold,
  };
};

/**
 * What an account holds by the fills that its stream has heard of. A reading of the positions may be ahead of them;
 * which trades it has seen, the trade book tells if it was read as late.
 */
export class HeardPositions {
  readonly #askedAt = { positions: Number.NEGATIVE_INFINITY, tradeBook: Number.NEGATIVE_INFINITY };
  /** When the answer was asked for that stands in the cache. */
  readonly #readAt = { ...this.#askedAt };
  /** The options of which the cached positions say something else. */
  readonly #apart = new Map<TradingSymbol, Held>();
  #beforeReading: unknown;
  readonly end: () => void;

  constructor(
    private readonly cache: QueryClient,
    private readonly keys: Keys,
    private readonly brokerName: BrokersAlias,
    /** Has the positions read again, and tells what the day's orders have filled. */
    private readonly broker: { readAgain: () => void; filled: () => Iterable<Filled> } = {
      readAgain: () => {},
      filled: () => [],
    },
  ) {
    const books = new Map<string, WatchedBook>([
      [hashKey(keys.positions), 'positions'],
      [hashKey(keys.tradeBook), 'tradeBook'],
    ]);
    const stop = cache.getQueryCache().subscribe((event) => {
      const book = event.type === 'updated' && books.get(event.query.queryHash);
      if (!book) return;
      if (event.action.type === 'fetch') this.#asked(book);
      if (event.action.type === 'success' && !event.action.manual) {
        if (book === 'positions') this.#keepKnown();
        this.#answered(book);
        if (book === 'positions' && this.lacksFills()) this.#readSoon();
      }
      if (book === 'positions' && event.action.type !== 'fetch') this.#know();
    });
    this.end = () => {
      stop();
      clearTimeout(this.#readingAgain);
    };
  }

  /** Whether nothing tells if the positions hold a fill in the option already. */
  isApart(option: TradingSymbol): boolean {
    const { positions, tradeBook } = this.#readAt;
    return this.#apart.has(option) || (tradeBook < 0 && positions > tradeBook);
  }

  /** The trade book may list what the positions lack. */
  get isTradeBookAhead(): boolean {
    return this.#readAt.tradeBook > this.#readAt.positions + TOGETHER_MS;
  }

  /** Nothing while the positions have never been read. */
  heldOf(option: TradingSymbol): Held | undefined {
    return this.#body === undefined ? undefined : (this.#apart.get(option) ?? this.#shown(option));
  }

  /** Counts a fill that is not written into the positions. */
  add(fill: Pick<Fill, 'tradingSymbol' | 'side' | 'quantity'>): void {
    if (this.#body === undefined) return;
    const option = fill.tradingSymbol;
    const shown = this.#shown(option);
    this.#keep(option, withFill(this.#apart.get(option) ?? shown, fill), shown);
  }

  /** The broker has told of positions, maybe before it tells of their fills. */
  compare(before: unknown): void {
    if (before === undefined) return;
    const [earlier, present] = [this.#holdings(before), this.#holdings(this.#body)];
    for (const option of new Set([...earlier.keys(), ...present.keys()])) {
      const heard = this.#apart.get(option) ?? earlier.get(option) ?? NOTHING;
      this.#keep(option, heard, present.get(option) ?? NOTHING);
    }
  }

  /** The positions as they are known, and when they last grew. */
  #last: unknown;
  #grownAt = Number.NEGATIVE_INFINITY;
  #filled = '';
  #filledAt = 0;
  #readingAgain: ReturnType<typeof setTimeout> | undefined;

  /**
   * What has been traded in a day only grows: where a reading shows less of an option it is older than what is known. One
   * that was asked for long after the last trade is believed all the same.
   */
  #keepKnown(): void {
    if (this.#askedAt.positions > this.#grownAt + BELIEVED_AFTER_MS) return;
    const behind = this.#aheadOf(this.#last, this.#body);
    if (behind.size === 0) return;
    const { rowsOf, withRows } = positionsFormats[this.brokerName];
    const isBehind = (row: BrokerRow) =>
      heldOptions(this.brokerName, withRows(this.#last, [row])).some((held) =>
        behind.has(held.tradingSymbol),
      );
    const read = rowsOf(this.#body);
    const rows = [
      ...(read ?? []).filter((row) => !isBehind(row)),
      ...(rowsOf(this.#last) ?? []).filter(isBehind),
    ];
    const data = withRows(read ? this.#body : this.#last, rows);
    this.cache.setQueryData(this.keys.positions, (entry: object | undefined) => ({ ...entry, data }));
    this.#readSoon();
  }

  /** The options of which one body tells of trades that the other lacks. */
  #aheadOf(one: unknown, other: unknown): Set<TradingSymbol> {
    const others = this.#holdings(other);
    const isAhead = ([option, held]: [TradingSymbol, Held]) => {
      const { closedBuyQuantity, closedSellQuantity } = others.get(option) ?? NOTHING;
      return closedBuyQuantity < held.closedBuyQuantity || closedSellQuantity < held.closedSellQuantity;
    };
    return new Set([...this.#holdings(one)].filter(isAhead).map(([option]) => option));
  }

  #readSoon(): void {
    clearTimeout(this.#readingAgain);
    this.#readingAgain = setTimeout(this.broker.readAgain, READ_AGAIN_MS);
  }

  /** Whether orders have filled more than the positions show. Some brokers tell of a fill in no other way. */
  lacksFills(): boolean {
    const sums = new Map<string, number>();
    for (const { tradingSymbol, side, units } of this.broker.filled()) {
      const key = `${side} ${tradingSymbol}`;
      sums.set(key, (sums.get(key) ?? 0) + units);
    }
    const filled = JSON.stringify([...sums]);
    if (filled !== this.#filled) this.#filledAt = performance.now();
    this.#filled = filled;
    if (this.#askedAt.positions > this.#filledAt + BELIEVED_AFTER_MS) return false;
    const present = this.#holdings(this.#body);
    return [...sums].some(([key, units]) => {
      const [side, option] = [key.slice(0, key.indexOf(' ')), key.slice(key.indexOf(' ') + 1)];
      const { closedBuyQuantity, closedSellQuantity } = present.get(option) ?? NOTHING;
      return units > (side === 'BUY' ? closedBuyQuantity : closedSellQuantity);
    });
  }

  #know(): void {
    if (this.#aheadOf(this.#body, this.#last).size > 0) this.#grownAt = performance.now();
    this.#last = this.#body;
  }

  /** The units that the positions show as traded on a side of an option. */
  shownOf({ tradingSymbol, side }: Pick<Fill, 'tradingSymbol' | 'side'>): number {
    const { closedBuyQuantity, closedSellQuantity } = this.#shown(tradingSymbol);
    return side === 'BUY' ? closedBuyQuantity : closedSellQuantity;
  }

  get #body(): unknown {
    return this.cache.getQueryData<{ data: unknown }>(this.keys.positions)?.data;
  }

  #asked(book: WatchedBook): void {
    this.#askedAt[book] = performance.now();
    if (book === 'positions') this.#beforeReading = this.#body;
  }

  #answered(book: WatchedBook): void {
    this.#readAt[book] = this.#askedAt[book];
    if (this.#readAt.positions <= this.#readAt.tradeBook + TOGETHER_MS) this.#apart.clear();
    else if (book === 'positions') this.compare(this.#beforeReading);
  }

  #keep(option: TradingSymbol, heard: Held, shown: Held): void {
    if (isSame(heard, shown)) this.#apart.delete(option);
    else this.#apart.set(option, heard);
  }

  #shown(option: TradingSymbol): Held {
    return this.#holdings(this.#body).get(option) ?? NOTHING;
  }

  #holdings(body: unknown): Map<TradingSymbol, Held> {
    return new Map(heldOptions(this.brokerName, body).map((held) => [held.tradingSymbol, held]));
  }
}
