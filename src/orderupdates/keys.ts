import { cacheKey } from '../model/cacheKey';
import type { CachedPositions, PositionsStoryRow } from './records';

/** Every reader of positions reads here. The paper-trade account has the id -1. */
export const positionsStoryKey = (accountId: number) =>
  cacheKey<{ data: PositionsStoryRow[] }>()('positionsStory', accountId);

/** The broker's own answer, from which the story is built. */
export const positionsKey = (accountId: number) =>
  cacheKey<CachedPositions>()('xts', 'interactive', 'positions', accountId);

/** The positions of all accounts at once, to refetch them together. */
export const allPositionsKey = ['xts', 'interactive', 'positions'] as const;

/** How often an open order has been moved towards the market. */
export const chaseCountKey = (orderId: string | number) =>
  cacheKey<number>()('pendingOrders', 'count', orderId);

/** The mutations that change open orders, for whoever watches them. The flag only tells their users apart. */
export const modifyOrderMutationKey = (flag: boolean) =>
  ['xts', 'interactive', 'modifyLimitOrder', flag] as const;
export const cancelOrderMutationKey = (flag: boolean) =>
  ['xts', 'interactive', 'cancelLimitOrder', flag] as const;
