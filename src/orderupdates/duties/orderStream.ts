import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { orderBookKey, reconcileIsResetKey, reconcileIsResetNowKey, tradeBookKey } from '../../execution';
import {
  type CustomBuyInput,
  type CustomSellInput,
  notifyThrottled,
  type OrderLatencyStore,
  retrySocketOrder,
} from '../../execution/page';
import { debounce, quoteKey, writeQuote } from '../../marketdata';
import {
  type BrokerAccount,
  brokerAccountsKey,
  ORDER_TAG,
  primaryBrokerKey,
  readOrderTag,
  setting,
  streamAccountLabel,
  userSettingsKey,
} from '../../model';
import type { BrokerRow } from '../brokerRows';
import { overwrite } from '../cacheWrites';
import { positionsKey, slTargetKey } from '../keys';
import { blankSlTarget, writeSlTarget } from '../positions/slTargetRecords';
import { positionsFormats } from '../positions/table';
import { type OrderDesk, readOrders } from './changes';
import { isForFamily } from './copies';
import { withFill, withTrade } from './fills';
import { decideFollowUp } from './followUp';
import type { Fill, ReportedOrder, StreamFormat } from './format';
import { LatencyLog } from './latencyLog';
import { memoryOf, type StreamMemory } from './memory';
import { decideRetry } from './retries';

type Book = keyof StreamFormat['refetchDelays'];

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
  refetch: Record<Book, () => unknown>;
}

const STOP_ORDER_PAUSE_MS = 1000;

/**
 * Answers the order and trade events of one account: its books and positions follow at once, and what an event asks
 * for is ordered, once however often the event comes.
 */
export class OrderStream {
  readonly #memory: StreamMemory;
  readonly #latency: LatencyLog;
  readonly #refetches: Record<Book, ReturnType<typeof debounce>>;
  readonly #stopOrders = debounce(() => this.page.syncStopOrders(), STOP_ORDER_PAUSE_MS);

  constructor(
    private readonly mounted: BrokerAccount,
    private readonly format: StreamFormat,
    private readonly page: StreamPage,
  ) {
    this.#memory = memoryOf(page.cache, mounted.id);
    this.#latency = new LatencyLog(mounted.brokerName, page.latency);
    const later = (book: Book) => debounce(() => page.refetch[book](), format.refetchDelays[book]);
    this.#refetches = {
      orderBook: later('orderBook'),
      tradeBook: later('tradeBook'),
      positions: later('positions'),
      balance: later('balance'),
    };
  }

  /** The account as the page knows it now; its session may be newer than the stream. */
  get desk(): OrderDesk {
    const { cache } = this.page;
    const accounts = cache.getQueryData(brokerAccountsKey)?.data;
    const account = accounts?.find(({ id }) => id === this.mounted.id) ?? this.mounted;
    return { cache, account, format: this.format };
  }

  updatedOrder(message: unknown): void {
    const row = this.#receive(message);
    const order = row && this.format.readOrder(row);
    if (!order?.isCarried) return;

    this.#forgetRefusedStopLoss(order);
    const isNews = this.#isNews(order);
    if (this.#isPrimary && isForFamily(order, this.desk.account)) {
      after(setting(this.page.cache.getQueryData(userSettingsKey), 'copyDelay'), () => {
        this.#showPrice(order);
        if (isNews && order.state === 'filled') this.#place(order, ORDER_TAG, order.quantity, true);
        this.#refetchLater('orderBook', 'balance');
      });
      return;
    }
    this.#latency.note(order);
    this.#latency.flushLater();
    this.#refetchLater('orderBook', 'balance');
    if (isNews) this.#placeAgain(order);
  }

  updatedTrade(message: unknown): void {
    const row = this.#receive(message);
    const fill = row && this.format.readFill(row);
    if (!fill?.id || !fill.isCarried || this.#memory.seenTrades.has(fill.id)) return;
    this.#memory.seenTrades.add(fill.id);

    if (this.#isPrimary) this.#stopOrders.ask();
    this.#placeFollowUp(fill);
    if (!this.#isListed(fill)) {
      this.#addToPositions(fill);
      this.#addToTradeBook(fill);
    }
    this.#refetchLater('tradeBook', 'positions');
  }

  /**
   * Takes the day's orders and trades for dealt with, as the books have them before the stream begins: a broker may
   * tell of all of them once more.
   */
  rememberDay(): void {
    const { cache } = this.page;
    const { id } = this.mounted;
    const orders = readOrders(this.format, cache.getQueryData(orderBookKey(id))?.data);
    for (const order of orders) this.#isNews(order);
    const trades = this.format.tradeBook.rowsOf(cache.getQueryData(tradeBookKey(id))?.data) ?? [];
    for (const trade of trades) this.#memory.seenTrades.add(this.format.fillId(trade));
  }

  /** Reads all books again: what happened without a connection was never reported. */
  refresh(): void {
    for (const refetch of Object.values(this.page.refetch)) refetch();
  }

  /** Orders that are due in a moment still go out. */
  end(): void {
    for (const refetch of Object.values(this.#refetches)) refetch.cancel();
    this.#stopOrders.cancel();
    this.#latency.end();
  }

  get #isPrimary(): boolean {
    return this.page.cache.getQueryData(primaryBrokerKey)?.id === this.mounted.id;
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

  /**
   * Whether the event is the first to tell that the order has been filled, or has ended without. It is noted for every
   * order: the account may become the primary, or its own orders be copied from then on.
   */
  #isNews({ id, state }: ReportedOrder): boolean {
    const { filledOrders, endedOrders } = this.#memory;
    const isEnded = state === 'rejected' || state === 'cancelled';
    const known = state === 'filled' ? filledOrders : isEnded ? endedOrders : undefined;
    if (!known || known.has(id)) return false;
    known.add(id);
    return true;
  }

  #refetchLater(...books: Book[]): void {
    for (const book of books) this.#refetches[book].ask();
  }

  get #errorNotice() {
    return { variant: 'error' as const, brokerId: streamAccountLabel(this.desk.account) };
  }

  /** The exchange takes no stop loss so far from the market; its record would have it placed again and again. */
  #forgetRefusedStopLoss(order: ReportedOrder): void {
    const { endedOrders } = this.#memory;
    const isRefused = order.stopPrice > 0 && order.reason.includes('price is out of the');
    if (!readOrderTag(order.tag).isStopLoss || !isRefused || endedOrders.has(order.id)) return;
    endedOrders.add(order.id);
    const record = this.page.cache.getQueryData(slTargetKey('sl', order.instrumentId));
    if (record?.data.value) enqueueSnackbar('SL Limit Exceeded', this.#errorNotice);
    writeSlTarget(this.page.cache, 'sl', order.instrumentId, blankSlTarget);
  }

  /** The primary's feed may not carry the option yet, and an order that knows no price goes out at any. */
  #showPrice({ instrumentId, limitPrice, averagePrice }: ReportedOrder): void {
    const { cache } = this.page;
    if (cache.getQueryData(quoteKey(instrumentId))) return;
    writeQuote(cache, instrumentId, limitPrice || averagePrice);
  }

  #placeAgain(order: ReportedOrder): void {
    const retry = decideRetry(order, this.page.cache.getQueryData(userSettingsKey));
    if (!retry) return;
    if ('notice' in retry) notifyThrottled(retry.notice, `stream ${this.mounted.id}`, this.#errorNotice);
    else after(retry.afterMs, () => this.#place(order, retry.tag, order.unfilled, false));
  }

  /** On the family accounts, or on this account alone. */
  #place(order: ReportedOrder, tag: string, quantity: number, onFamily: boolean): void {
    // Trading on paper may have begun meanwhile, and this order is a real one.
    if (setting(this.page.cache.getQueryData(userSettingsKey), 'isPaperMode')) return;
    const row = this.format.rowToPlace(order, tag, quantity);
    retrySocketOrder(this.page.cache, row, this.desk.account, onFamily).catch((failure: Error) => {
      console.error('retrySocketOrder error', failure);
      const notice = `${order.side} Order Failed for ${order.tradingSymbol}, message : ${failure.message}`;
      enqueueSnackbar(notice, this.#errorNotice);
    });
  }

  #placeFollowUp(fill: Fill): void {
    const order = decideFollowUp(fill, this.desk.account);
    if (!order) return;
    if ('sell' in order) this.page.sell(order.sell);
    else this.page.buy(order.buy);
  }

  /** The event has come late: positions and trades are read together, and hold it already. */
  #isListed(fill: Fill): boolean {
    const trades = this.page.cache.getQueryData(tradeBookKey(this.mounted.id));
    const rows = this.format.tradeBook.rowsOf(trades?.data) ?? [];
    return rows.some((row) => this.format.fillId(row) === fill.id);
  }

  #addToPositions(fill: Fill): void {
    const { cache } = this.page;
    const key = positionsKey(this.mounted.id);
    const positions = cache.getQueryData(key);
    const format = positionsFormats[this.mounted.brokerName];
    if (!format.rowsOf(positions?.data)) return;
    overwrite(cache, key, { ...positions, data: withFill(positions?.data, fill, format, this.format) });
  }

  #addToTradeBook(fill: Fill): void {
    const { cache } = this.page;
    const key = tradeBookKey(this.mounted.id);
    const trades = cache.getQueryData(key);
    overwrite(cache, key, { ...trades, data: withTrade(trades?.data, fill, this.format) });
  }
}

const after = (milliseconds: number, run: () => void): void => {
  if (milliseconds > 0) setTimeout(run, milliseconds);
  else run();
};
