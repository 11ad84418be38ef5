import { enqueueSnackbar } from 'notistack';
import { orderBookKey } from '../../execution';
import { quoteKey } from '../../marketdata';
import {
  DEFAULT_TICK_SIZE,
  inPaise,
  ORDER_TAG,
  primaryBrokerKey,
  readOrderTag,
  setting,
  userSettingsKey,
} from '../../model';
import { getExchangeId, getInstrumentData } from '../../model/page';
import { removeEntry } from '../cacheWrites';
import { chaseCountKey } from '../keys';
import { changeOrder, errorNoticeOf, type OrderDesk, orderText, readOrders, withdrawOrder } from './changes';
import type { ReportedOrder, StreamDuties } from './format';
import { ownPriceOf } from './placeReported';

/** How far beyond the market a chased order goes. */
const LEAD = 0.1;

/** The next limit price of a chased order: beyond the last price, or beyond its own if that is further. */
export const chasePrice = (
  { side, limitPrice }: Pick<ReportedOrder, 'side' | 'limitPrice'>,
  lastPrice: number,
): number => {
  const isSell = side === 'SELL';
  const isAhead = lastPrice > 0 && (isSell ? lastPrice < limitPrice : lastPrice > limitPrice);
  const price = inPaise((isAhead ? lastPrice : limitPrice) * (isSell ? 1 - LEAD : 1 + LEAD));
  return inPaise(Math.round(price / DEFAULT_TICK_SIZE) * DEFAULT_TICK_SIZE);
};

/**
 * Only the program's orders are chased, and none that waits for its stop price. What quantity to name for a partly
 * filled one is not known of every broker: the rest may shrink the order, the whole may enlarge it.
 */
const isChased = (order: ReportedOrder, { chasesPartFills }: StreamDuties): boolean =>
  order.state === 'open' &&
  !order.stopPrice &&
  order.id !== '' &&
  order.tag.startsWith(ORDER_TAG) &&
  !readOrderTag(order.tag).isStopLoss &&
  (order.unfilled >= order.quantity || Boolean(chasesPartFills));

/**
 * Moves the open orders of the program towards the market, where the user has chosen that order type. An order that
 * has been moved often enough is cancelled.
 */
export class MarketLimitChase {
  /** By `changeId` of an order whose request is unanswered: whether a pass has skipped the order since. */
  readonly #unanswered = new Map<string, boolean>();

  constructor(private readonly deskNow: () => OrderDesk) {}

  /** Moves all chased orders of the order book once, or only the one with the given `changeId`. */
  async pass(only?: string): Promise<void> {
    const desk = this.deskNow();
    const { cache, account, format } = desk;
    const settings = cache.getQueryData(userSettingsKey);
    if (setting(settings, 'open_order_type') !== 'Market Limit') return;
    // Brokers' rows cannot be read without the instrument lists.
    await getInstrumentData();
    for (const order of readOrders(format, cache.getQueryData(orderBookKey(account.id))?.data)) {
      if (!isChased(order, format.duties) || ownPriceOf(desk, order)) continue;
      const { changeId: id } = order;
      if (only !== undefined && id !== only) continue;
      if (this.#unanswered.has(id)) this.#unanswered.set(id, true);
      else void this.#chase(desk, order, setting(settings, 'market_limit_modify_count'));
    }
  }

  end(): void {
    this.#unanswered.clear();
  }

  async #chase(desk: OrderDesk, order: ReportedOrder, mostMoves: number): Promise<void> {
    const { cache } = desk;
    const { changeId: id } = order;
    const move = cache.getQueryData(chaseCountKey(id)) ?? 1;
    const isGivenUp = move > mostMoves;
    if (isGivenUp) removeEntry(cache, chaseCountKey(id));
    else cache.setQueryData(chaseCountKey(id), move + 1);

    this.#unanswered.set(id, false);
    await (isGivenUp ? giveUp(desk, order) : moveToMarket(desk, order));
    const wasSkipped = this.#unanswered.get(id);
    this.#unanswered.delete(id);
    if (wasSkipped && !isGivenUp) await this.pass(id);
  }
}

/** The trader is told: the broker names no reason, and the order may be the exit of a stop loss that is spent. */
const giveUp = async (desk: OrderDesk, order: ReportedOrder): Promise<void> => {
  // `unknown`: nothing is sent in its place, as after the exchange's own cancel. If refused, it may just have filled.
  if (!(await withdrawOrder(desk, order, 'unknown'))) return;
  const options = { ...errorNoticeOf(desk), key: `given-up-${order.id}` };
  const rest = orderText({ ...order, quantity: order.unfilled });
  enqueueSnackbar(`${options.brokerId}: ${rest} was not filled and is being cancelled`, options);
};

const moveToMarket = async (desk: OrderDesk, order: ReportedOrder): Promise<void> => {
  if (!order.tradingSymbol) return;
  const { cache } = desk;
  const feedId = await getExchangeId(order.tradingSymbol, cache.getQueryData(primaryBrokerKey)?.brokerName);
  const lastPrice = Number(cache.getQueryData(quoteKey(feedId ?? 0))) || 0;
  await changeOrder(desk, order, { modifiedLimitPrice: chasePrice(order, lastPrice) });
};
