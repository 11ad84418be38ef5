export { fetchBalance, fetchTradeBook, useXtsBalance, useXtsTradeBook } from './accountBooks';
export { MultiBrokerSubscriptions } from './MultiBrokerSubscriptions';
export { cancelOrder, modifyOrder, useCancelOrder, useModifyOrder } from './orderChanges';
export { useCopyTradingPositions, usePositionsStory, useXtsPositions } from './positions/hooks';
export { useUpdatedStraddle } from './positions/updatedStraddle';
export { placeStopLossOrder, type StopLossOrder, useSLOrder } from './stopLossOrder';
