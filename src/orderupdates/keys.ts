import type { InstrumentId } from '../model';
import { cacheKey } from '../model/cache/cacheKey';
import type { ReportedOrder } from './duties/format';
import type { CachedPositions, SlTargetKind, SlTargetRecord, SpotWiseSlTargetEntry } from './records';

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

export const slTargetKey = (kind: SlTargetKind, instrumentId: InstrumentId) =>
  cacheKey<{ data: SlTargetRecord }>()(kind, instrumentId);

export const spotWiseSlTargetKey = cacheKey<{ data: SpotWiseSlTargetEntry[] }>()('spotWiseSlTarget');

/** Open paper limit order per instrument; the rules fill it when the price crosses its limit. */
export const limitOrderKey = (instrumentId: InstrumentId) =>
  cacheKey<ReportedOrder>()('LIMIT', String(instrumentId));
