export { type ChurningRuleRow, initialPriceRule, initialRule } from './blankRules';
export { cacheFamily } from './cacheFamily';
export { useCacheEntry, usePositionStories } from './cacheQueries';
export {
  type ExpiryFilters,
  isLegacyExpiryFilterKey,
  loadExpiryFilters,
  saveExpiryFilters,
} from './expiryFilters';
export { deleteMtmDatabase } from './historyDatabase';
export { setupIndexMetricsPersistenceInterval, setupMtmPersistenceInterval } from './historyFlush';
export { loadIndexMetricsHistory, saveIndexMetricsHistory } from './indexMetricsHistory';
export { getInstrumentData } from './instrumentFiles';
export { getExchangeDataByExchangeId, getExchangeId, instrumentsOf } from './instrumentLookups';
export {
  getOpenStrangle,
  type InstrumentStore,
  InstrumentStoreProvider,
  useInstrumentStoreContext,
} from './instrumentStore';
export { loadMtmHistory, saveMtmHistory } from './mtmHistory';
export { loadErrorNotifications, NOTICE_STORED_EVENT, saveErrorNotification } from './noticeHistory';
export { type OrderStore, OrderStoreProvider, useOrderStoreContext } from './orderStore';
export { createQueryCache } from './queryCache';
export {
  changeListEntry,
  clearAllLocalStorageData,
  getLocalStorageData,
  getQueryLocalStorageData,
  getStoredEmail,
  getStoredValue,
  getUserData,
  removeLocalStorageData,
  removeLocalStorageKeysContaining,
  removeQueryLocalStorageData,
  setLocalStorageData,
  setQueryLocalStorageData,
} from './storage';
export { nextTask } from './timeSlices';
export { type TimeStore, TimeStoreProvider, useTimeStoreContext } from './timeStore';
export { type Setters, useStoreValues } from './useStoreValues';
