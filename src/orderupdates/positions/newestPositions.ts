import type { QueryClient } from '@tanstack/react-query';
import { LATE_POSITIONS_MS } from '../../execution';
import { isAnyOwedAt } from '../../execution/reports';
import { isMarketOpen } from '../../marketdata/page';
import {
  type BrokerAccount,
  type BrokersAlias,
  now,
  pause,
  type Side,
  tradingHours,
  utcDay,
} from '../../model';
import type { BrokerRow } from '../brokerRows';
import { memoryOf, type StreamMemory } from '../duties/memory';
import { positionsKey } from '../keys';
import type { CachedPositions } from '../records';
import { withClosedToday } from './closedToday';
import { fetchBrokerPositions } from './fetchPositions';
import { heldOptions } from './heldOptions';
import { mayHide } from './hiddenPositions';
import { missedPositions, readOrdersOfMissing } from './missedPositions';
import { optionsIn, withNewerRows } from './newerRows';
import { positionsFormats } from './table';

const ASK_AGAIN_MS = 1000;

/**
 * The known positions, with those shown as closed that orders have closed since and that the answer no longer lists:
 * some brokers drop them. If the event of the closing fill is lost, they would pass for open.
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
    const sideAfter = (side: Side, before: number, price: number) => {
      const lacking = unitsLacking(known, tradingSymbol, side);
      const lastPrice = priceOfLast(lacking, tradingSymbol, side);
      const units = before + lacking;
      // Without the price of its fills, a position would seem to have made or lost its whole value.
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

/** An account's positions as its broker tells them, unless the page has heard of later trades. */
export const fetchNewestPositions = async (
  cache: QueryClient,
  account: BrokerAccount,
): Promise<CachedPositions> => {
  const askedAt = performance.now();
  // An answer that is under way at the opening may list the day before.
  const openDay = isMarketOpen() ? utcDay() : undefined;
  const memory = memoryOf(cache, account.id);
  const isNetWise = !mayHide(cache, account);
  const list = `${account.id} ${account.brokerName} ${account.client_code} ${isNetWise}`;
  const ask = () => fetchBrokerPositions(account, isNetWise);
  let { data: answer } = await ask();
  const isEmpty = () => !positionsFormats[account.brokerName].rowsOf(answer)?.length;
  const isOwed = () => isAnyOwedAt(cache, account.id);
  // An empty answer is doubtful while an exit is owed, because this page does not know what the last one has left open.
  if (isEmpty() && isOwed()) {
    await pause(ASK_AGAIN_MS);
    answer = (await ask()).data;
  }
  await readOrdersOfMissing(cache, account, answer);
  const listed = await withClosedToday(cache, account, answer, list);
  const cached = cache.getQueryData(positionsKey(account.id));
  const tradingDay = openDay ?? cached?.tradingDay;
  // Another position filter shows other positions, so the cached ones are no comparison.
  const isOther = cached?.list !== undefined && cached.list !== list;
  const known = withClosed(account.brokerName, isOther ? undefined : cached?.data, answer, memory);
  const missed = missedPositions(cache, account, cached?.list === list ? known : undefined, answer, askedAt);
  // A trade from before the opening belongs to an earlier day, so this answer does not lack it.
  const hasTradedToday = tradingHours(now() - (performance.now() - memory.tradedAt)) !== 'before';
  const isYoung = hasTradedToday && askedAt < memory.tradedAt + LATE_POSITIONS_MS.busy;
  const newest = withNewerRows(
    account.brokerName,
    known,
    listed,
    (positions, option) => missed.countsAsOpen(option!) || (isYoung && memory.lacksFill(positions, option)),
  );
  missed.holdExits();
  // While the market is closed, an owed exit alone is no reason to ask again: it may be owed all night.
  const isBehind = newest !== listed || missed.mayComeBack || (isEmpty() && isMarketOpen() && isOwed());
  // Closed positions are not added to an answer without rows, but beside newer rows they are: the MTM counts them.
  const data = newest === listed ? listed : await withClosedToday(cache, account, newest, list);
  return { data, list, tradingDay, isBehind };
};
