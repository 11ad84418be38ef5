import type { QueryClient } from '@tanstack/react-query';
import { type AccountMtm, mtmKey } from '../../execution';
import { positionFiguresOf } from '../../execution/page';
import { readPresentQuote } from '../../marketdata';
import { arePricesOld, isMarketOpen } from '../../marketdata/page';
import {
  type BrokerAccount,
  backupMtmHistoryKey,
  brokerAccountsKey,
  hasExpired,
  mtmHistoryKey,
  now,
  type PositionsStory,
  type PositionsStoryRow,
  positionsStoryKey,
  primaryBrokerKey,
  tradingHours,
  utcDay,
} from '../../model';
import { mayRulesAct } from '../engines/mayRulesAct';
import { noteMtm } from './mtmOfToday';

/** What an open position has brought at this price, together with what was closed of it before. */
export const unrealizedMtm = (row: PositionsStoryRow, price: number): number =>
  (price - row.avgBuyPrice) * row.closedBuyQuantity + (row.avgSellPrice - price) * row.closedSellQuantity;

/** Whether these are still the positions that the broker has listed before the opening. */
const isOfDayBefore = ({ tradingDay = utcDay() }: PositionsStory): boolean =>
  tradingHours() === 'within' && tradingDay !== utcDay();

/** What the day before has left open, without what was closed then: that result could pass the limits of today. */
const carriedIn = (rows: PositionsStoryRow[]): PositionsStoryRow[] =>
  rows
    .filter(({ netQuantity }) => netQuantity !== 0)
    .map((row) => ({
      ...row,
      closedBuyQuantity: Math.max(row.netQuantity, 0),
      closedSellQuantity: Math.max(-row.netQuantity, 0),
    }));

const UNKNOWN: AccountMtm = { data: 0, isUnknown: true };

/**
 * The account's MTM of the day. It is unknown until the positions have been read, while an open one has no price, and
 * at the opening while prices and positions may still be those of the day before. It stands still while the prices are
 * older than the positions: made of both, it would pass levels that the market has not reached. Keeps the figure of each
 * position, too.
 */
export const computeBrokerMtm = (cache: QueryClient, { id }: Pick<BrokerAccount, 'id'>): AccountMtm => {
  if (isMarketOpen() && !mayRulesAct()) return UNKNOWN;
  const story = cache.getQueryData(positionsStoryKey(id));
  if (!story) return UNKNOWN;
  const isOld = isOfDayBefore(story);
  const ofAccount = positionFiguresOf(id);
  let mtm = 0;
  let isPriced = true;
  let isAnyOpen = false;
  for (const row of isOld ? carriedIn(story.data) : story.data) {
    if (row.netQuantity === 0) {
      mtm += row.realizedMtm || 0;
      continue;
    }
    // On paper an expired option stays open, and has no price any more.
    if (hasExpired(row.tradingSymbol)) continue;
    const price = row.marketFeedId ? readPresentQuote(cache, row.marketFeedId) : undefined;
    if (!price) {
      isPriced = false;
      continue;
    }
    const figure = unrealizedMtm(row, price);
    if (ofAccount.read(cache, row.tradingSymbol) !== figure)
      ofAccount.write(cache, row.tradingSymbol, figure);
    mtm += figure;
    isAnyOpen = true;
  }
  if (!isPriced) return UNKNOWN;
  const last = cache.getQueryData(mtmKey(id));
  // What has been closed needs no price.
  if (isAnyOpen && last && !last.isUnknown && isMarketOpen() && arePricesOld()) return last;
  // Before the opening the MTM is still the result of the day before.
  if (mtm !== 0 && tradingHours() !== 'before') recordMtm(cache, id, mtm);
  noteMtm(cache, id, mtm);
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

/** Renews the MTM of every account. */
export const refreshMtm = (cache: QueryClient): void => {
  const accounts = cache.getQueryData(brokerAccountsKey)?.data;
  for (const account of mtmAccounts(cache.getQueryData(primaryBrokerKey), accounts)) {
    const mtm = computeBrokerMtm(cache, account);
    const key = mtmKey(account.id);
    const shown = cache.getQueryData(key);
    if (shown?.data !== mtm.data || shown.isUnknown !== mtm.isUnknown) cache.setQueryData(key, mtm);
  }
};
