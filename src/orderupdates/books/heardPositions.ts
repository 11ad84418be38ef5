import { hashKey, type QueryClient } from '@tanstack/react-query';
import type { BrokersAlias, TradingSymbol } from '../../model';
import type { Fill } from '../duties/format';
import type { HeldOption } from '../positions/format';
import { heldOptions } from '../positions/heldOptions';

/** Requests that begin within so many milliseconds see the same trades. */
const TOGETHER_MS = 20;

type Held = Pick<HeldOption, 'netQuantity' | 'closedBuyQuantity' | 'closedSellQuantity'>;
type WatchedBook = 'positions' | 'tradeBook';
type Keys = Record<WatchedBook, readonly unknown[]>;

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
 * What an account holds by the fills of which its stream has heard. A reading of the positions may be ahead of them.
 * Only a trade book that was read as late tells which trades that reading includes.
 */
export class HeardPositions {
  readonly #askedAt = { positions: Number.NEGATIVE_INFINITY, tradeBook: Number.NEGATIVE_INFINITY };
  /** When the cached answers were asked for. */
  readonly #readAt = { ...this.#askedAt };
  /** By option: what the account holds by the heard fills, where the cached positions say something else. */
  readonly #apart = new Map<TradingSymbol, Held>();
  #beforeReading: unknown;
  readonly end: () => void;

  constructor(
    private readonly cache: QueryClient,
    private readonly keys: Keys,
    private readonly brokerName: BrokersAlias,
  ) {
    const books = new Map<string, WatchedBook>([
      [hashKey(keys.positions), 'positions'],
      [hashKey(keys.tradeBook), 'tradeBook'],
    ]);
    this.end = cache.getQueryCache().subscribe((event) => {
      const book = event.type === 'updated' && books.get(event.query.queryHash);
      if (!book) return;
      if (event.action.type === 'fetch') this.#asked(book);
      if (event.action.type === 'success' && !event.action.manual) this.#answered(book);
    });
  }

  /** Whether the positions may already include a fill in the option, and nothing tells if they do. */
  isApart(option: TradingSymbol): boolean {
    const { positions, tradeBook } = this.#readAt;
    return this.#apart.has(option) || (tradeBook < 0 && positions > tradeBook);
  }

  /** Whether the trade book was read after the positions, and may list trades that they lack. */
  get isTradeBookAhead(): boolean {
    return this.#readAt.tradeBook > this.#readAt.positions + TOGETHER_MS;
  }

  /** What the account holds of the option by the heard fills. Undefined until the positions have been read. */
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

  /** To be called when heard fills of an option have been written into the positions, in full or in part. */
  shows(option: TradingSymbol): void {
    const heard = this.#apart.get(option);
    if (heard) this.#keep(option, heard, this.#shown(option));
  }

  /** To be called when the broker has told of positions, which he may do before he tells of their fills. */
  compare(before: unknown): void {
    if (before === undefined) return;
    const [earlier, present] = [this.#holdings(before), this.#holdings(this.#body)];
    for (const option of new Set([...earlier.keys(), ...present.keys()])) {
      const heard = this.#apart.get(option) ?? earlier.get(option) ?? NOTHING;
      this.#keep(option, heard, present.get(option) ?? NOTHING);
    }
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
