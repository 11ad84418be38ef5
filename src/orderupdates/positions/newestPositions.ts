import type { QueryClient } from '@tanstack/react-query';
import { LATE_POSITIONS_MS, orderBookKey } from '../../execution';
import { isAnyOwedAt, noteUnlisted } from '../../execution/page';
import { isMarketOpen } from '../../marketdata/page';
import {
  type BrokerAccount,
  type BrokersAlias,
  pause,
  setting,
  type TradingSymbol,
  userSettingsKey,
  utcDay,
  within,
} from '../../model';
import type { BrokerRow } from '../brokerRows';
import { memoryOf, type StreamMemory } from '../duties/memory';
import { positionsKey } from '../keys';
import type { CachedPositions } from '../records';
import { withClosedToday } from './closedToday';
import { fetchBrokerPositions } from './fetchPositions';
import { heldOptions } from './heldOptions';
import { optionsIn, withNewerRows } from './newerRows';
import { positionsFormats } from './table';

const ASK_AGAIN_MS = 1000;
const ORDER_BOOK_MS = 500;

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

/** Whether somebody has closed what the answer lacks, the order book tells. The event of it may be lost. */
const readOrdersOfMissing = async (
  cache: QueryClient,
  { id, brokerName }: BrokerAccount,
  answer: unknown,
): Promise<void> => {
  const listed = optionsIn(brokerName, answer);
  const shown = heldOptions(brokerName, cache.getQueryData(positionsKey(id))?.data);
  const isAllListed = shown.every((held) => held.netQuantity === 0 || listed.has(held.tradingSymbol));
  const queryKey = orderBookKey(id);
  if (isAllListed || !cache.getQueryState(queryKey)) return;
  const reading = cache.refetchQueries({ queryKey, exact: true }, { cancelRefetch: false });
  await within(ORDER_BOOK_MS, reading).catch(() => {});
  // It stands in the cache a moment later.
  await pause(0);
};

/** The options that are known to be open and that the answer lacks, though nobody is known to have closed them. */
const missedBy = (
  cache: QueryClient,
  { id, brokerName }: BrokerAccount,
  known: unknown,
  answer: unknown,
  askedAt: number,
): TradingSymbol[] => {
  const { missingSince, listedOpen, unitsLacking } = memoryOf(cache, id);
  const held = heldOptions(brokerName, known);
  for (const { tradingSymbol, netQuantity } of held) if (netQuantity === 0) listedOpen.delete(tradingSymbol);
  for (const { tradingSymbol, netQuantity } of heldOptions(brokerName, answer))
    if (netQuantity !== 0) listedOpen.add(tradingSymbol);
  const listed = optionsIn(brokerName, answer);
  for (const option of listed) missingSince.delete(option);
  const missed = held.flatMap(({ tradingSymbol, netQuantity }) => {
    if (netQuantity === 0 || listed.has(tradingSymbol)) return [];
    const lacking = (side: 'BUY' | 'SELL') => unitsLacking(known, tradingSymbol, side);
    return netQuantity + lacking('BUY') - lacking('SELL') === 0 ? [] : tradingSymbol;
  });
  for (const option of missed) if (!missingSince.has(option)) missingSince.set(option, askedAt);
  return missed;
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
  const ask = () => fetchBrokerPositions(account, isNetWise);
  let { data: answer } = await ask();
  const isEmpty = () => !positionsFormats[account.brokerName].rowsOf(answer)?.length;
  const isOwed = () => isAnyOwedAt(cache, account.id);
  // What the page before has left open is not known here.
  if (isEmpty() && isOwed()) {
    await pause(ASK_AGAIN_MS);
    answer = (await ask()).data;
  }
  await readOrdersOfMissing(cache, account, answer);
  const listed = await withClosedToday(cache, account, answer, list);
  const cached = cache.getQueryData(positionsKey(account.id));
  const tradingDay = isMarketOpen() ? utcDay() : cached?.tradingDay;
  const known = withClosed(account.brokerName, cached?.data, answer, memory);
  // Another position filter shows other ones.
  const missed = missedBy(cache, account, cached?.list === list ? known : undefined, answer, askedAt);
  // Brokers leave out a position now and then, or all of them, and whole positions would be opened or closed by that.
  const isMissed = (option: TradingSymbol) =>
    missed.includes(option) && askedAt < memory.missingSince.get(option)! + LATE_POSITIONS_MS.usual;
  const isYoung = askedAt < memory.tradedAt + LATE_POSITIONS_MS.busy;
  const newest = withNewerRows(
    account.brokerName,
    known,
    listed,
    (positions, option) => isMissed(option!) || (isYoung && memory.lacksFill(positions, option)),
  );
  const shown = optionsIn(account.brokerName, newest);
  const unlisted = missed.filter((option) => memory.listedOpen.has(option) && shown.has(option));
  noteUnlisted(cache, account.id, new Set(unlisted));
  const mayComeBack = [...memory.missingSince.values()].some(
    (since) => askedAt < since + LATE_POSITIONS_MS.unlisted,
  );
  // An exit may be owed all night: that alone is no reason then.
  const isBehind = newest !== listed || mayComeBack || (isEmpty() && isMarketOpen() && isOwed());
  // Nothing closed was added to an answer that lists nothing. Beside what he has opened since it counts in the MTM as well.
  const data = newest === listed ? listed : await withClosedToday(cache, account, newest, list);
  return { data, list, tradingDay, isBehind };
};
