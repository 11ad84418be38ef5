export { copiesItsFills } from './accounts/copiesItsFills';
export {
  type CopyTerms,
  multiplierOf,
  shareInLots,
  shiftedSymbol,
  symbolAtPrimary,
} from './accounts/copyTerms';
export { type LotsBreakdown, multiplierBreakdown } from './accounts/multiplierBreakdown';
export {
  accountSlTargetKey,
  balanceKey,
  cancelAllMutationKey,
  customOrderMutationKey,
  exitMultiplePositionsMutationKey,
  failedBrokersKey,
  mtmHistoryAccountKey,
  mtmKey,
  orderBookKey,
  reconcileIsResetKey,
  reconcileIsResetNowKey,
  reconcileMutationKey,
  stopOrderPlacementKey,
  tradeBookKey,
  unrealizedMtmKey,
} from './keys';
export { LATE_POSITIONS_MS } from './latePositions';
export type {
  AccountFunds,
  AccountMtm,
  AccountSlTarget,
  AutoMultipliers,
  BrokerMargins,
  BrokerMultiplierUpdate,
  BrokerWisePositions,
  CustomOrderLeg,
  ExitOwner,
  FailedBrokerEntry,
  FlowResult,
  OrderExecutor,
  OrderLeg,
} from './records';
