import type { QueryClient } from '@tanstack/react-query';
import { mtmKey } from '../../execution';
import { positionFiguresOf } from '../../execution/page';
import { readQuote } from '../../marketdata';
import {
  type BrokerAccount,
  backupMtmHistoryKey,
  brokerAccountsKey,
  mtmHistoryKey,
  now,
  type PositionsStoryRow,
  positionsStoryKey,
  primaryBrokerKey,
  tradingHours,
  utcDay,
} from '../../model';
import { positionsKey } from '../../orderupdates/keys';

/** What an open position has brought at this price, with what was closed of it before. */
export const unrealizedMtm = (row: PositionsStoryRow, price: number): number =>
  (price - row.avgBuyPrice) * row.closedBuyQuantity + (row.avgSellPrice - price) * row.closedSellQuantity;

/** So long after the opening a broker has time to answer. */
const OPENING_MS = 15_000;

/** Until he has, the MTM holds what the day before has brought, and would pass today's limits. On paper there is no such list. */
const isOfDayBefore = (cache: QueryClient, accountId: number): boolean => {
  if (tradingHours() !== 'within' || tradingHours(now() - OPENING_MS) !== 'before') return false;
  const { list, tradingDay } = cache.getQueryData(positionsKey(accountId)) ?? {};
  return list !== undefined && tradingDay !== utcDay();
};

/**
 * The account's MTM in rupees: 0 while an open position has no price, and while it may be that of the day before. Keeps the
 * figure of each position, too.
 */
export const computeBrokerMtm = (cache: QueryClient, { id }: Pick<BrokerAccount, 'id'>): { data: number } => {
  const ofAccount = positionFiguresOf(id);
  let mtm = 0;
  let isPriced = true;
  for (const row of cache.getQueryData(positionsStoryKey(id))?.data ?? []) {
    if (row.netQuantity === 0) {
      mtm += row.realizedMtm || 0;
      continue;
    }
    const price = row.marketFeedId ? readQuote(cache, row.marketFeedId) : undefined;
    if (!price) {
      isPriced = false;
      continue;
    }
    const figure = unrealizedMtm(row, price);
    if (ofAccount.read(cache, row.tradingSymbol) !== figure)
      ofAccount.write(cache, row.tradingSymbol, figure);
    mtm += figure;
  }
  if (!isPriced || isOfDayBefore(cache, id)) return { data: 0 };
  if (mtm !== 0) recordMtm(cache, id, mtm);
  return { data: mtm };
};

const secondOf = (time: number): number => Math.floor(time / 1000);

/** Adds a point to the day's history, one a second at the most: the charts show no more. */
const recordMtm = (cache: QueryClient, accountId: number, mtm: number): void => {
  const timestamp = now();
  const day = utcDay(timestamp);
  const key = mtmHistoryKey(day, accountId);
  const points = cache.getQueryData(key) ?? [];
  const last = points.at(-1) ?? cache.getQueryData(backupMtmHistoryKey(day, accountId))?.at(-1);
  const point = { timestamp, mtm: Number(mtm.toFixed(2)) };
  if (last && (last.mtm === point.mtm || secondOf(last.timestamp) === secondOf(timestamp))) return;
  cache.setQueryData(key, [...points, point]);
};

/** Paper trading has one account, whatever the user has at brokers. */
export const mtmAccounts = (
  primary: BrokerAccount | undefined,
  accounts: readonly BrokerAccount[] = [],
): readonly BrokerAccount[] => (primary?.isPaperTrade ? [primary] : accounts);

export const refreshMtm = (cache: QueryClient): void => {
  const accounts = cache.getQueryData(brokerAccountsKey)?.data;
  for (const account of mtmAccounts(cache.getQueryData(primaryBrokerKey), accounts)) {
    const mtm = computeBrokerMtm(cache, account);
    const key = mtmKey(account.id);
    if (cache.getQueryData(key)?.data !== mtm.data) cache.setQueryData(key, mtm);
  }
};
