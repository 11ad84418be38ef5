import { hashKey, type QueryClient } from '@tanstack/react-query';
import { orderBookKey } from '../../execution';
import { noteChange, openLedger } from '../../execution/page';
import { isMarketOpen } from '../../marketdata/page';
import {
  type BrokerAccount,
  type BrokersAlias,
  pause,
  perPage,
  setting,
  type TradingSymbol,
  userSettingsKey,
  utcDay,
  within,
} from '../../model';
import { getInstrumentData } from '../../model/page';
import type { BrokerRow } from '../brokerRows';
import { type LacksFill, memoryOf, type StreamMemory } from '../duties/memory';
import { positionsKey } from '../keys';
import type { CachedPositions, ClosedPositions } from '../records';
import { keptClosed } from '../storedKeys';
import { fetchBrokerPositions } from './fetchPositions';
import { heldOptions } from './heldOptions';
import { positionsFormats } from './table';

/** For so long after a trade a broker may answer with positions that lack it. */
export const LATE_MS = 10_000;
/** On a busy day it takes longer. So long the trades of an option that the page knows of count for more than the answer. */
export const STALE_MS = 60_000;
const ASK_AGAIN_MS = 1000;
const ORDER_BOOK_MS = 500;

interface OptionRows {
  rows: BrokerRow[];
  /** All that has been bought and sold, in units. */
  traded: number;
}

/** By option; a row that is none of the program's stands for itself. */
const rowsByOption = (broker: BrokersAlias, body: unknown): Map<unknown, OptionRows> => {
  const { rowsOf, withRows } = positionsFormats[broker];
  const byOption = new Map<unknown, OptionRows>();
  for (const row of rowsOf(body) ?? []) {
    const [held] = heldOptions(broker, withRows(undefined, [row]));
    const option = held?.tradingSymbol ?? row;
    const { rows, traded } = byOption.get(option) ?? { rows: [], traded: 0 };
    const units = held ? held.closedBuyQuantity + held.closedSellQuantity : 0;
    byOption.set(option, { rows: [...rows, row], traded: traded + units });
  }
  return byOption;
};

/**
 * The answer itself where nothing in it is older than what is known: what has been traded in a day only grows. The page may
 * have counted a fill too many, so the orders have to tell as well that the answer lacks one.
 */
export const withNewerRows = (
  broker: BrokersAlias,
  known: unknown,
  answer: unknown,
  lacksFill: LacksFill,
): unknown => {
  const answered = rowsByOption(broker, answer);
  const newer = [...rowsByOption(broker, known)].filter(
    ([option, { traded }]) =>
      traded > (answered.get(option)?.traded ?? 0) && lacksFill(answer, option as TradingSymbol),
  );
  if (newer.length === 0) return answer;
  const options = [...new Map([...answered, ...newer]).values()];
  return positionsFormats[broker].withRows(
    answer,
    options.flatMap(({ rows }) => rows),
  );
};

const optionsIn = (broker: BrokersAlias, body: unknown): Set<TradingSymbol> =>
  new Set(heldOptions(broker, body).map(({ tradingSymbol }) => tradingSymbol));

/**
 * What is known, where the positions are closed that orders have closed since and that the answer lists no more: some brokers
 * drop them. Without an event that tells of these fills they would pass for open.
 */
const withClosed = (
  broker: BrokersAlias,
  known: unknown,
  answer: unknown,
  { unitsLacking, priceOfLast }: StreamMemory,
): unknown => {
  const { withRows, write } = positionsFormats[broker];
  if (!write) return known;
  const listed = optionsIn(broker, answer);
  const closed = heldOptions(broker, known).flatMap((held): BrokerRow[] => {
    const { tradingSymbol, netQuantity } = held;
    if (netQuantity === 0 || listed.has(tradingSymbol)) return [];
    const sideAfter = (side: 'BUY' | 'SELL', before: number, price: number) => {
      const lacking = unitsLacking(known, tradingSymbol, side);
      const lastPrice = priceOfLast(lacking, tradingSymbol, side);
      const units = before + lacking;
      // Without its price it would seem to have made or lost its whole value.
      const isPriced = (before === 0 || price > 0) && (lacking === 0 || lastPrice > 0);
      return {
        lacking,
        units,
        price: isPriced && units > 0 ? (before * price + lacking * lastPrice) / units : 0,
      };
    };
    const bought = sideAfter('BUY', held.closedBuyQuantity, held.avgBuyPrice);
    const sold = sideAfter('SELL', held.closedSellQuantity, held.avgSellPrice);
    if (netQuantity + bought.lacking - sold.lacking !== 0 || !bought.price || !sold.price) return [];
    const row = write({
      ...held,
      netQuantity: 0,
      closedBuyQuantity: bought.units,
      closedSellQuantity: sold.units,
      avgBuyPrice: bought.price,
      avgSellPrice: sold.price,
    });
    return [row];
  });
  return withNewerRows(broker, withRows(undefined, closed), known, () => true);
};

/** `withClosed` needs the order book. It is read beside the positions, and may come after them. */
const awaitOrderBook = async (
  cache: QueryClient,
  { id, brokerName }: BrokerAccount,
  answer: unknown,
): Promise<void> => {
  const orderBook = cache.getQueryCache().get(hashKey(orderBookKey(id)));
  if (!positionsFormats[brokerName].write || orderBook?.state.fetchStatus !== 'fetching') return;
  const listed = optionsIn(brokerName, answer);
  const shown = heldOptions(brokerName, cache.getQueryData(positionsKey(id))?.data);
  if (shown.every((held) => held.netQuantity === 0 || listed.has(held.tradingSymbol))) return;
  await within(ORDER_BOOK_MS, orderBook.promise ?? Promise.resolve()).catch(() => {});
  // It stands in the cache a moment later.
  await pause(0);
};

/** By list. The next page goes on with them. */
const closedOn = perPage(
  (cache): Map<string, ClosedPositions> => new Map(openLedger(cache, keptClosed, () => [...closedOn(cache)])),
);

/**
 * The answer, and what has been closed today that it lists no more: some brokers drop it. The MTM would lose what that has
 * brought, and pass a stop loss.
 */
const withClosedToday = async (
  cache: QueryClient,
  { id, brokerName }: BrokerAccount,
  answer: unknown,
  list: string,
): Promise<unknown> => {
  const day = utcDay();
  const last = closedOn(cache).get(list);
  const kept = last?.day === day ? last : undefined;
  // Without its instruments nothing can be read of an answer.
  if (kept) await getInstrumentData();
  const cached = cache.getQueryData(positionsKey(id));
  const shown = cached?.tradingDay === day && cached.list === list ? cached.data : undefined;
  const held = heldOptions(brokerName, shown);
  const closed = held
    .filter(({ netQuantity }) => netQuantity === 0)
    .map(({ tradingSymbol }) => tradingSymbol);
  if (closed.length === 0 && !kept) return answer;

  const listed = optionsIn(brokerName, answer);
  const dropped = new Set(closed.filter((option) => !listed.has(option)));
  if (dropped.size === 0 && !kept) return answer;
  const { rowsOf, withRows } = positionsFormats[brokerName];
  const before = kept?.positions ?? withRows(undefined, []);
  const positions = withNewerRows(brokerName, shown, before, (_, option) => dropped.has(option!));
  const isAll = held.length > 0 ? closed.length === held.length : kept?.isAll === true;
  if (positions !== before || isAll !== kept?.isAll) {
    closedOn(cache).set(list, { day, positions, isAll });
    noteChange(cache);
  }
  // A broker that lists nothing for once must not seem to list what is closed alone.
  if (!rowsOf(answer)?.length && !isAll) return answer;
  return withNewerRows(brokerName, positions, answer, (_, option) => !listed.has(option!));
};

/** An account's positions as its broker tells them, unless the page has heard of later trades. */
export const fetchNewestPositions = async (
  cache: QueryClient,
  account: BrokerAccount,
): Promise<CachedPositions> => {
  const askedAt = performance.now();
  const memory = memoryOf(cache, account.id);
  const isNetWise = setting(cache.getQueryData(userSettingsKey), 'isNetWise');
  const list = `${account.id} ${account.brokerName} ${account.client_code} ${isNetWise}`;
  const isAnyOpen = (body: unknown) =>
    heldOptions(account.brokerName, body).some(({ netQuantity }) => netQuantity !== 0);
  const ask = () => fetchBrokerPositions(account, isNetWise);
  let { data: answer } = await ask();
  // Brokers list nothing now and then, and whole positions would be opened or closed by that.
  if (
    !positionsFormats[account.brokerName].rowsOf(answer)?.length &&
    isAnyOpen(cache.getQueryData(positionsKey(account.id))?.data)
  ) {
    await pause(ASK_AGAIN_MS);
    answer = (await ask()).data;
  }
  await awaitOrderBook(cache, account, answer);
  const listed = await withClosedToday(cache, account, answer, list);
  const cached = cache.getQueryData(positionsKey(account.id));
  const tradingDay = isMarketOpen() ? utcDay() : cached?.tradingDay;
  if (askedAt >= memory.tradedAt + STALE_MS) return { data: listed, list, tradingDay };
  const known = withClosed(account.brokerName, cached?.data, answer, memory);
  const data = withNewerRows(account.brokerName, known, listed, memory.lacksFill);
  return { data, list, tradingDay, isBehind: data !== listed };
};
