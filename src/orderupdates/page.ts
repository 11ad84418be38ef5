export { fetchBalance, fetchTradeBook, useXtsBalance, useXtsTradeBook } from './accountBooks';
export { changeOrder, readOrders, withdrawOrder } from './duties/changes';
export type { ReportedOrder } from './duties/format';
export { keepStored } from './keepStored';
export { MultiBrokerSubscriptions } from './MultiBrokerSubscriptions';
export { cancelOrder, modifyOrder, useCancelOrder, useModifyOrder } from './orderChanges';
export { useCopyTradingPositions } from './positions/hooks';
export {
  blankSlTarget,
  clearedSlTarget,
  moveStopLoss,
  readSlTarget,
  removeSlTargets,
  type SlTargetKind,
  writeSlTarget,
} from './positions/slTargetRecords';
export { useUpdatedStraddle } from './positions/updatedStraddle';
export { registerPrimaryFillHandler } from './primaryFills';
export { placeStopLossOrder, type StopLossOrder } from './stopLossOrder';
export { xtsFormat } from './streams/xtsFormat';
