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
  getPrimaryBrokerFromBrokerData,
  keepLaterChanges,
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
export { createMultipleBrokerCredentials, saveSessions } from './accounts/saveSessions';
export {
  accountsToLogIn,
  dropOpening,
  forgetSessions,
  isBeingLoggedIn,
  isLoggedInByReload,
  isSessionUnsaved,
  openSession,
  refusedLoginOf,
} from './accounts/sessions';
export { storyOfToday } from './accounts/stories';
export {
  useAddAllPositions,
  useExitAddSelectedPosition,
  useExitAllPositions,
  useMatchPositions,
} from './bulk/bulkActionHooks';
export { passesFilters } from './bulk/positionActions';
export { type ActingLevel, exitByLevel, isActing } from './flows/actingLevels';
export { createHedges } from './flows/createHedges';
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
export { runExecutors } from './flows/runExecutors';
export { nextPause } from './nextPause';
export { loadOrderBook, useXtsOrderBook, verifyOrder } from './orderBook';
export { PositionLtp } from './PositionLtp';
export { createOrderPromises } from './placement/createOrderPromises';
export { hedgesInTheWay, namesOf } from './placement/decide/hedgesInTheWay';
export { isTooLarge, limitRefusal, strikeLimitRefusal } from './placement/decide/orderLimits';
export { isStopped, resumeOrders, stopOrders } from './placement/send/stopFlag';
export { notifyThrottled } from './placement/tell/notifyThrottled';
export { isStopPassed } from './ticket';
