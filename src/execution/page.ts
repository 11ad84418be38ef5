export { getAutoMultipliers } from './accounts/autoMultipliers';
export {
  useBrokerCredential,
  useBrokerSLTarget,
  useCreateBroker,
  useUpdateBroker,
  useUpdateBrokerAll,
  useUpdateBrokerRole,
  useUpdateMultipleBroker,
  useUpsertBroker,
} from './accounts/brokerAccountHooks';
export {
  accountsToLogIn,
  createMultipleBrokerCredentials,
  getPrimaryBrokerFromBrokerData,
  loadBrokerAccounts,
  marketSessionOf,
} from './accounts/brokerAccounts';
export { markBrokerEnableTriggered } from './accounts/brokerEnablePulse';
export { getBrokerWisePositions, getMargins } from './accounts/margins';
export {
  accountOfEntry,
  enabledFamilyEntries,
  entryMargin,
  type MultiplierEntry,
  primaryEntry,
  storedMargin,
} from './accounts/multiplierEntries';
export { positionFiguresOf } from './accounts/positionFigures';
export { useRefreshPrimaryBroker } from './accounts/refreshPrimaryBroker';
export {
  useAddAllPositions,
  useExitAddSelectedPosition,
  useExitAllPositions,
  useMatchPositions,
} from './bulk/bulkActionHooks';
export { passesFilters } from './bulk/positionActions';
export { type ActingLevel, exitByLevel, isActing } from './flows/actingLevels';
export { decisionsMade } from './flows/decisions';
export { exitMultiplePositions } from './flows/exitMultiplePositions';
export { goOnWithLastPage } from './flows/lastPage';
export {
  type CustomBuyInput,
  type CustomSellInput,
  type LegsInput,
  useCustomBuy,
  useCustomSell,
  useExitMultiplePositions,
} from './flows/orderFlowHooks';
export { OrderLatencyProvider, type OrderLatencyStore, useOrderLatency } from './flows/orderLatency';
export {
  type AnnouncedOrder,
  announceSocketOrder,
  retrySocketOrder,
} from './flows/retrySocketOrder';
export { runExecutors } from './flows/runExecutors';
export { loadOrderBook, useXtsOrderBook, verifyOrder } from './orderBook';
export { PositionLtp } from './PositionLtp';
export { createOrderPromises } from './placement/createOrderPromises';
export { nameHeldAlone } from './placement/heldAlone';
export { keepLedger, noteChange, openLedger } from './placement/ledger';
export { watchLeftOver } from './placement/leftOver';
export { nextPause } from './placement/nextPause';
export { notifyThrottled } from './placement/notifyThrottled';
export { isTooLarge, strikeLimitRefusal } from './placement/orderLimits';
export { listenForExits } from './placement/orderNews';
export {
  callOffEntriesOf,
  countOutsideTrade,
  hasOrderedSince,
  isAllLeaving,
  isBeforeExitOfAll,
  isLeaving,
  type ListedOrder,
  orderBookOf,
  quantityOnItsWay,
  quantityOrderedSince,
  quantityResting,
  readAccountBooks,
  readOpenOrders,
  refuseIfLeaving,
  registerBookReader,
  registerOrderBook,
  settleOrders,
  sideOrdersOf,
  takeOverOrders,
  type UnshownTrade,
} from './placement/ordersOnTheirWay';
export { noteReason, quantityOwed } from './placement/owedExits';
export { arePaperOrdersAnswered } from './placement/paperOrder';
export { isStopped, resumeOrders, stopOrders } from './placement/stopFlag';
export { isStopPassed } from './placement/ticket';
export { countTriggeredStops } from './placement/triggeredStops';
export { nameUnderWay } from './placement/underWay';
