export { getAutoMultipliers } from './autoMultipliers';
export {
  useBrokerCredential,
  useBrokerSLTarget,
  useCreateBroker,
  useUpdateBroker,
  useUpdateBrokerAll,
  useUpdateBrokerRole,
  useUpdateMultipleBroker,
  useUpsertBroker,
} from './brokerAccountHooks';
export {
  createMultipleBrokerCredentials,
  getPrimaryBrokerFromBrokerData,
  loadBrokerAccounts,
  marketSessionOf,
} from './brokerAccounts';
export { markBrokerEnableTriggered } from './brokerEnablePulse';
export {
  useAddAllPositions,
  useExitAddSelectedPosition,
  useExitAllPositions,
  useMatchPositions,
} from './bulkActionHooks';
export { createOrderPromises } from './createOrderPromises';
export { getBrokerWisePositions, getMargins } from './margins';
export { notifyThrottled } from './notifyThrottled';
export { loadOrderBook, useXtsOrderBook, verifyOrder } from './orderBook';
export {
  type CustomBuyInput,
  type CustomSellInput,
  useCustomBuy,
  useCustomSell,
  useExitMultiplePositions,
} from './orderFlowHooks';
export { OrderLatencyProvider, type OrderLatencyStore, useOrderLatency } from './orderLatency';
export { PositionLtp } from './PositionLtp';
export { type PositionFilters, passesFilters } from './positionActions';
export { useRefreshPrimaryBroker } from './refreshPrimaryBroker';
export { type BrokerOrderRow, retrySocketOrder } from './retrySocketOrder';
export { runExecutors } from './runExecutors';
export { useManualReconcile } from './useManualReconcile';
export { useReconcileEngine } from './useReconcileEngine';
export { useSafeExit } from './useSafeExit';
