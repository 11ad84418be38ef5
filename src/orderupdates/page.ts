export { useXtsBalance, useXtsTradeBook } from './accountBooks';
export { changeOrder, readOrders, withdrawOrder } from './duties/changes';
export { useExecutionCooldowns } from './duties/cooldowns';
export { isOpen, type ReportedOrder, wasTakenBack } from './duties/format';
export { awaitsTrigger } from './duties/lentOrders';
export { isPlacedAgain, leaveOfStop } from './duties/memory';
export { rejectionText } from './duties/retries';
export { stopsOfLastPage } from './duties/stopsOfLastPage';
export { registerFailedPriceRuleHandler } from './failedPriceRules';
export { type PositionsReading, readOrderBook, readPositions } from './freshReading';
export { keepStored } from './keepStored';
export { logInAtStart } from './logInAtStart';
export { MultiBrokerSubscriptions } from './MultiBrokerSubscriptions';
export { cancelledBy, cancelOrder, cancelOrders, useCancelOrder, useModifyOrder } from './orderChanges';
export { rowsOf } from './orderRows/bookRows';
export {
  cancellableIds,
  hasPendingOrders,
  orderFormatOf,
  ordersIn,
  ownPendingOrders,
} from './orderRows/openOrders';
export { isClosed, mayBeTurned } from './positions/endedPositions';
export { hiddenUnits, learnHiddenUnits, withHidden } from './positions/hiddenPositions';
export { useCopyTradingPositions } from './positions/hooks';
export {
  blankSlTarget,
  clearedSlTarget,
  moveStopLoss,
  readSlTarget,
  removeSlTargets,
  writeSlTarget,
} from './positions/slTargetRecords';
export { useUpdatedStraddle } from './positions/updatedStraddle';
export { registerPrimaryFillHandler } from './primaryFills';
export type { SlTargetKind } from './records';
export { isSessionRefused } from './sessionWatch';
export { isRefusedStopLoss, placeStopLossOrder } from './stopLossOrder';
export { xtsFormat } from './streams/xtsFormat';
export { settleUncopiedFills } from './uncopiedFills';
