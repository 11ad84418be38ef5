import { cacheKey } from '../model/cache/cacheKey';
import type { AccountFunds, AccountMtm, AccountSlTarget, FailedBrokerEntry, OrderBookReply } from './records';

export const accountSlTargetKey = (accountId: number) =>
  cacheKey<AccountSlTarget>()('broker', accountId, 'SLTarget');

/** Account id to true while that account takes no new orders but exits. */
export const stopOrderPlacementKey = cacheKey<Record<number, boolean>>()('stopOrderPlacement');

export const failedBrokersKey = cacheKey<FailedBrokerEntry[]>()('failedBrokers');

/** Whether order updates have come in since the last reconcile. */
export const reconcileIsResetKey = cacheKey<boolean>()('Reconcile', 'IsReset');

/** Negated to restart the reconcile countdown; the value itself means nothing. */
export const reconcileIsResetNowKey = cacheKey<boolean>()('Reconcile', 'IsResetnow');

export const orderBookKey = (accountId: number) =>
  cacheKey<OrderBookReply>()('xts', 'interactive', 'orderBook', accountId);

/** Account whose day the MTM history window shows. */
export const mtmHistoryAccountKey = cacheKey<number>()('mtmhistory-selected-broker');

/** The keys of all order flows begin with this. */
const orderFlowsMutationKey = ['xts', 'interactive'] as const;

/** Mutations that screens watch, to show that orders are on their way. `key` tells the callers apart. */
export const customOrderMutationKey = (side: 'buy' | 'sell', key: unknown) =>
  [...orderFlowsMutationKey, side, key] as const;
export const exitMultiplePositionsMutationKey = [...orderFlowsMutationKey, 'exitMultiplePositions'] as const;
export const bulkActionMutationKey = (
  action: 'exitAll' | 'addAll' | 'exitAllOrSelected' | 'addAllOrSelected' | 'matchPositions',
) => [...orderFlowsMutationKey, action] as const;
export const reconcileMutationKey = ['reconcileEngine'] as const;

/** MTM of one account. */
export const mtmKey = (accountId: number) => cacheKey<AccountMtm>()('mtm', accountId);

/** What an open position has brought, in rupees, with what was closed of it before. */
export const unrealizedMtmKey = (tradingSymbol: string, accountId: number) =>
  cacheKey<number>()('positions', tradingSymbol, 'unrealizedMtm', accountId);

export const balanceKey = (accountId: number) =>
  cacheKey<AccountFunds>()('xts', 'interactive', 'balance', accountId);

export const tradeBookKey = (accountId: number) =>
  cacheKey<{ data: unknown }>()('xts', 'interactive', 'tradebook', accountId);
export const cancelAllMutationKey = (key: unknown) => ['cancelAllLimitOrder', key] as const;
