import type { QueryClient } from '@tanstack/react-query';
import {
  type BrokerAccount,
  type BrokersAlias,
  pause,
  setting,
  type TradingSymbol,
  userSettingsKey,
} from '../../model';
import type { BrokerRow } from '../brokerRows';
import { type LacksFill, memoryOf, type StreamMemory } from '../duties/memory';
import { positionsKey } from '../keys';
import type { CachedPositions } from '../records';
import { fetchBrokerPositions } from './fetchPositions';
import { heldOptions } from './heldOptions';
import { positionsFormats } from './table';

/** For so long after a trade a broker may answer with positions that lack it. */
export const LATE_MS = 10_000;
/** On a busy day it takes longer. So long the trades of an option that the page knows of count for more than the answer. */
export const STALE_MS = 60_000;
const ASK_AGAIN_MS = 1000;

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
  const listed = new Set(heldOptions(broker, answer).map(({ tradingSymbol }) => tradingSymbol));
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

/** An account's positions as its broker tells them, unless the page has heard of later trades. */
export const fetchNewestPositions = async (
  cache: QueryClient,
  account: BrokerAccount,
): Promise<CachedPositions> => {
  const askedAt = performance.now();
  const memory = memoryOf(cache, account.id);
  const isNetWise = setting(cache.getQueryData(userSettingsKey), 'isNetWise');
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
  if (askedAt >= memory.tradedAt + STALE_MS) return { data: answer };
  const cached = cache.getQueryData(positionsKey(account.id))?.data;
  const known = withClosed(account.brokerName, cached, answer, memory);
  const data = withNewerRows(account.brokerName, known, answer, memory.lacksFill);
  return data === answer ? { data } : { data, isBehind: true };
};
