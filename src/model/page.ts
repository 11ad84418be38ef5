export { cacheFamily } from './cache/cacheFamily';
export { useCacheEntry, usePositionStories } from './cache/cacheQueries';
export { createQueryCache } from './cache/queryCache';
export { useLiveElement, writeText } from './cache/useLiveElement';
export { deleteMtmDatabase } from './history/historyDatabase';
export { setupIndexMetricsPersistenceInterval, setupMtmPersistenceInterval } from './history/historyFlush';
export {
  carryOn,
  loadIndexMetricsHistory,
  mergeSamples,
  saveIndexMetricsHistory,
  startOfMinute,
} from './history/indexMetricsHistory';
export { loadMtmHistory, saveMtmHistory } from './history/mtmHistory';
export {
  countErrorNotifications,
  loadErrorNotifications,
  NOTICE_STORED_EVENT,
  saveErrorNotification,
} from './history/noticeHistory';
export { useInstruments } from './instruments/followInstruments';
export { getInstrumentData, loadedInstruments } from './instruments/instrumentFiles';
export { getExchangeId, instrumentsOf } from './instruments/instrumentLookups';
export { onNewInstruments } from './instruments/instrumentNews';
export { keepFilesWith } from './instruments/keptFiles';
export {
  type ExpiryFilters,
  isLegacyExpiryFilterKey,
  saveExpiryFilters,
} from './storage/expiryFilters';
export {
  clearAllLocalStorageData,
  getLocalStorageData,
  getStoredEmail,
  getStoredValue,
  getUserData,
  isSameUser,
  removeLocalStorageData,
  removeLocalStorageKeysContaining,
  setLocalStorageData,
  storedEntries,
} from './storage/storage';
export { appendListEntry, changeListEntry, readList } from './storage/storedLists';
export { type ChurningRuleRow, initialPriceRule, initialRule } from './stores/blankRules';
export {
  getOpenStrangle,
  type InstrumentStore,
  InstrumentStoreProvider,
  useInstrumentStoreContext,
} from './stores/instrumentStore';
export {
  keepHedgeFlag,
  type OrderStore,
  OrderStoreProvider,
  useOrderStoreContext,
} from './stores/orderStore';
export { TimeStoreProvider, useTimeStoreContext } from './stores/timeStore';
export { type Setters, useStoreValues } from './stores/useStoreValues';
export { nextTask } from './timeSlices';
export { useWhenChanged } from './useWhenChanged';
