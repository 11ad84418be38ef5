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

/** Of the primary's options, by the list that shows them. The next page goes on with it: it is written with the orders' ends. */
const seenOn = perPage((cache): { list: string; options: Map<TradingSymbol, TradedToday> } => {
  const collect = () => ({ ...seenOn(cache), options: [...seenOn(cache).options] });
  const { list = '', options = [] } = openLedger(cache, keptTraded, collect) ?? {};
  return { list, options: new Map(options) };
});

/** Nothing before the market has opened, for a broker may list yesterday's trades until then, and nothing on paper. */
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
 * Whether a position of the primary's is closed, and with it the one that its levels were set for. What is traded in a day only
 * grows: a late list, however late, may show as closed what he has opened anew since.
 */
export const isClosed = (cache: QueryClient, accountId: number, row: PositionsStoryRow): boolean => {
  if (row.netQuantity !== 0) return false;
  const last = seenToday(cache, accountId)?.get(row.tradingSymbol);
  return !last || unitsTraded(row) >= unitsTraded(last);
};

/**
 * Of a position that the last story lacks: whether another one of its option has been closed unseen, for brokers may list no
 * more what is closed. That is so if as much has been closed as had been opened when it was seen last. Where the row does not
 * tell, all of it has to be ordered on this page: it may have been carried in.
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

/** By account, the positions that the levels were set for. On paper a newer story may show what is refused yet. */
const guardedOn = perPage(() => new Map<number, readonly PositionsStoryRow[]>());

/** Whether a position only passes for turned round yet: its levels are those of the other side. */
export const mayBeTurned = (cache: QueryClient, accountId: number, row: PositionsStoryRow): boolean => {
  const guarded = guardedOn(cache).get(accountId);
  const before = guarded?.find(({ instrumentId }) => instrumentId === row.instrumentId);
  return before !== undefined && before.netQuantity * row.netQuantity < 0;
};

/**
 * Has positions that have ended since the last story leave no stop loss, target or chosen strike behind for the next ones in
 * their options. To be called before the new story is written.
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
