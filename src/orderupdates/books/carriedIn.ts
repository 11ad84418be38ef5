import { hashKey, type QueryClient } from '@tanstack/react-query';
import { LATE_POSITIONS_MS } from '../../execution';
import {
  type BrokerAccount,
  type BrokersAlias,
  isDayWise,
  type Side,
  type TradingSymbol,
  utcDay,
} from '../../model';
import { instrumentsOf, loadedInstruments } from '../../model/page';
import { memoryOf } from '../duties/memory';
import { heldOptions } from '../positions/heldOptions';
import type { ToldTrades } from './toldTrades';

/** A trade book that is asked for so soon after the positions' answer hardly lists a later trade. */
const NEXT_MS = 250;

type Traded = Record<Side, number>;
const NONE: Traded = { BUY: 0, SELL: 0 };
type Keys = Record<'positions' | 'tradeBook', readonly unknown[]>;

/** What positions show of an option on each side, in units: the day's trades, and what was carried in. */
export const tradedIn = (broker: BrokersAlias, positions: unknown, option: TradingSymbol): Traded => {
  const traded = { BUY: 0, SELL: 0 };
  for (const held of heldOptions(broker, positions)) {
    if (held.tradingSymbol !== option) continue;
    traded.BUY += held.closedBuyQuantity;
    traded.SELL += held.closedSellQuantity;
  }
  return traded;
};

/**
 * What an account has carried into the day. Not every broker tells that apart from the day's trades, so it is what the
 * positions show beyond them once trading has paused, and nothing for an option that they did not show at first.
 */
export class CarriedIn {
  /** By option: the units carried in. A side is absent while its units may have been traded today. */
  #units: Map<TradingSymbol, Partial<Traded>> | undefined;
  #askedAt = Number.NEGATIVE_INFINITY;
  /** When the cached positions were asked for. */
  #readAt = Number.NEGATIVE_INFINITY;
  #cameAt = Number.NEGATIVE_INFINITY;
  #isDayWise: boolean | undefined;
  #day = utcDay();
  /** The positions after which the trade book was asked for, if the last trade was long enough ago. */
  #settled: unknown;
  readonly end: () => void;

  constructor(
    private readonly cache: QueryClient,
    private readonly keys: Keys,
    private readonly account: BrokerAccount,
    private readonly told: ToldTrades,
  ) {
    const [positions, tradeBook] = [hashKey(keys.positions), hashKey(keys.tradeBook)];
    this.end = cache.getQueryCache().subscribe((event) => {
      if (event.type !== 'updated') return;
      const { action, query } = event;
      const isAnswer = action.type === 'success' && !action.manual;
      if (query.queryHash === positions) {
        if (action.type === 'fetch') this.#askedAt = performance.now();
        if (!isAnswer) return;
        this.#readAt = this.#askedAt;
        this.#cameAt = performance.now();
        const isOfDay = isDayWise(this.cache);
        // The position filter decides whether positions include what was carried in, and each day has its own figures.
        if (isOfDay !== this.#isDayWise || this.#day !== utcDay()) this.#units = undefined;
        this.#isDayWise = isOfDay;
        this.#day = utcDay();
        this.#begin();
      } else if (query.queryHash === tradeBook) {
        const isNext = performance.now() <= this.#cameAt + NEXT_MS;
        if (action.type === 'fetch') this.#settled = isNext && this.#isSettled ? this.#body : undefined;
        // This trade book was asked for after the positions had come, so it lists all that they show.
        if (isAnswer && this.#isSettled && this.#settled === this.#body && this.#areListed) this.#learn();
      }
    });
  }

  /** Undefined while the number is not known, and for an option that the instrument list lacks. */
  unitsOf(option: TradingSymbol, side: Side): number | undefined {
    if (!option) return undefined;
    this.#begin();
    const ofOption = this.#units && (this.#units.get(option) ?? NONE);
    return this.#areListed ? ofOption?.[side] : undefined;
  }

  /** Whether the broker's instruments are loaded. Without them the account seems to hold nothing. */
  get #areListed(): boolean {
    const lists = loadedInstruments();
    return lists !== undefined && !instrumentsOf(lists, this.account.brokerName).isEmpty;
  }

  get #body(): unknown {
    return this.cache.getQueryData<{ data: unknown }>(this.keys.positions)?.data;
  }

  get #isSettled(): boolean {
    return this.#readAt >= memoryOf(this.cache, this.account.id).tradedAt + LATE_POSITIONS_MS.usual;
  }

  #begin(): void {
    if (this.#units || this.#body === undefined || !this.#areListed) return;
    this.#units = new Map();
    for (const { tradingSymbol, closedBuyQuantity, closedSellQuantity } of this.#held)
      this.#units.set(tradingSymbol, {
        ...(closedBuyQuantity === 0 && { BUY: 0 }),
        ...(closedSellQuantity === 0 && { SELL: 0 }),
      });
  }

  #learn(): void {
    this.#units = new Map();
    for (const { tradingSymbol, closedBuyQuantity, closedSellQuantity } of this.#held)
      this.#units.set(tradingSymbol, {
        BUY: Math.max(0, closedBuyQuantity - this.told.unitsOf(tradingSymbol, 'BUY')),
        SELL: Math.max(0, closedSellQuantity - this.told.unitsOf(tradingSymbol, 'SELL')),
      });
  }

  get #held() {
    return heldOptions(this.account.brokerName, this.#body);
  }
}
