import type { QueryClient } from '@tanstack/react-query';
import { openLedger, sideOrdersOf } from '../../execution/underway';
import {
  type InstrumentId,
  type PositionsStoryRow,
  perPage,
  positionsStoryKey,
  type TradingSymbol,
  utcDay,
} from '../../model';
import { changeListEntry, removeLocalStorageData } from '../../model/page';
import { removeEntry } from '../cacheWrites';
import { memoryOf } from '../duties/memory';
import { positionsKey, slTargetKey, spotWiseSlTargetKey } from '../keys';
import type { TradedToday } from '../records';
import { keptTraded, storedMovedStrike, storedSlTarget, storedSpotWiseSlTarget } from '../storedKeys';

/**
 * The most that the primary's positions have shown of each option's trades today, and the list that has shown them. The
 * ledger stores this along with the ends of orders, and the next page goes on with it.
 */
const seenOn = perPage((cache): { list: string; options: Map<TradingSymbol, TradedToday> } => {
  const collect = () => ({ ...seenOn(cache), options: [...seenOn(cache).options] });
  const { list = '', options = [] } = openLedger(cache, keptTraded, collect) ?? {};
  return { list, options: new Map(options) };
});

/** Undefined on paper, and before the market opens, because a broker may list yesterday's trades until then. */
const seenToday = (cache: QueryClient, accountId: number): Map<TradingSymbol, TradedToday> | undefined => {
  const { list, tradingDay } = cache.getQueryData(positionsKey(accountId)) ?? {};
  if (!list || tradingDay !== utcDay()) return undefined;
  const seen = seenOn(cache);
  const name = `${tradingDay} ${list}`;
  if (seen.list !== name) Object.assign(seen, { list: name, options: new Map() });
  return seen.options;
};

const unitsTraded = ({ closedBuyQuantity = 0, closedSellQuantity = 0 }: Partial<TradedToday> = {}): number =>
  closedBuyQuantity + closedSellQuantity;

const noteSeen = (cache: QueryClient, accountId: number, rows: readonly PositionsStoryRow[]): void => {
  const seen = seenToday(cache, accountId);
  if (!seen) return;
  for (const row of rows) {
    const { tradingSymbol, closedBuyQuantity, closedSellQuantity } = row;
    if (unitsTraded(row) > unitsTraded(seen.get(tradingSymbol)))
      seen.set(tradingSymbol, { closedBuyQuantity, closedSellQuantity });
  }
};

/**
 * Whether a position of the primary is closed for good, so that its levels end with it. What is traded in a day only
 * grows: a row with fewer trades than seen before is from a late list, and the position may be open again by now.
 */
export const isClosed = (cache: QueryClient, accountId: number, row: PositionsStoryRow): boolean => {
  if (row.netQuantity !== 0) return false;
  const last = seenToday(cache, accountId)?.get(row.tradingSymbol);
  return !last || unitsTraded(row) >= unitsTraded(last);
};

/**
 * Whether a position that the last story lacks is a new one, and one before it was closed unseen: brokers may no longer
 * list what is closed. That is so if as much has been closed as had been opened when the option was last seen. If the
 * row does not tell, all of it has to be ordered on this page, because it may have been carried in.
 */
const isNew = (cache: QueryClient, accountId: number, row: PositionsStoryRow): boolean => {
  const { tradingSymbol, netQuantity, closedBuyQuantity, closedSellQuantity } = row;
  const last = seenToday(cache, accountId)?.get(tradingSymbol);
  if (last && unitsTraded(row) >= unitsTraded(last))
    return netQuantity > 0
      ? closedSellQuantity >= last.closedBuyQuantity
      : closedBuyQuantity >= last.closedSellQuantity;
  const { day } = sideOrdersOf(cache, accountId, tradingSymbol, netQuantity > 0 ? 'BUY' : 'SELL');
  return day.openedSince(memoryOf(cache, accountId).beganAt) >= Math.abs(netQuantity);
};

/** By account: the positions that the levels were set for. On paper, trades of a newer story may still be refused. */
const guardedOn = perPage(() => new Map<number, readonly PositionsStoryRow[]>());

/** Whether a position may only seem to be turned round so far. Its levels are then still those of the other side. */
export const mayBeTurned = (cache: QueryClient, accountId: number, row: PositionsStoryRow): boolean => {
  const guarded = guardedOn(cache).get(accountId);
  const before = guarded?.find(({ instrumentId }) => instrumentId === row.instrumentId);
  return before !== undefined && before.netQuantity * row.netQuantity < 0;
};

/**
 * Removes the stop loss, target and chosen strike of each position that has ended since the last story, so that the
 * next position in its option does not get them. To be called before the new story is written.
 */
export const forgetEnded = (cache: QueryClient, accountId: number, rows: PositionsStoryRow[]): void => {
  const before = guardedOn(cache).get(accountId) ?? cache.getQueryData(positionsStoryKey(accountId))?.data;
  guardedOn(cache).set(accountId, rows);
  const nets = new Map(before?.map((row) => [row.instrumentId, row.netQuantity]));
  const ended = rows.filter((row) => {
    if (row.netQuantity === 0) return isClosed(cache, accountId, row);
    const netBefore = nets.get(row.instrumentId) ?? 0;
    return netBefore === 0 ? before && isNew(cache, accountId, row) : row.netQuantity * netBefore < 0;
  });
  noteSeen(cache, accountId, rows);
  if (ended.length === 0) return;
  for (const { instrumentId, tradingSymbol } of ended) {
    for (const kind of ['sl', 'target'] as const) {
      removeEntry(cache, slTargetKey(kind, instrumentId));
      removeLocalStorageData(storedSlTarget(kind, instrumentId));
    }
    removeLocalStorageData(storedMovedStrike(tradingSymbol));
  }
  const ids = new Set(ended.map((row) => row.instrumentId));
  const isOfEnded = (entry: { instrumentId: InstrumentId }) => ids.has(entry.instrumentId);
  changeListEntry(cache, spotWiseSlTargetKey, storedSpotWiseSlTarget, isOfEnded, () => null);
};
