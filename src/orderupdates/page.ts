export { fetchBalance, fetchTradeBook, useXtsBalance, useXtsTradeBook } from './accountBooks';
export { changeOrder, readOrders, withdrawOrder } from './duties/changes';
export type { ReportedOrder } from './duties/format';
export { MultiBrokerSubscriptions } from './MultiBrokerSubscriptions';
export { cancelOrder, modifyOrder, useCancelOrder, useModifyOrder } from './orderChanges';
export { useCopyTradingPositions } from './positions/hooks';
export { useUpdatedStraddle } from './positions/updatedStraddle';
export { placeStopLossOrder, type StopLossOrder } from './stopLossOrder';
export { xtsFormat } from './streams/xtsFormat';
