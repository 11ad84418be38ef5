export { accountLabel, streamAccountLabel } from './accounts/accountLabel';
export { inUserOrder } from './accounts/inUserOrder';
export {
  nextRetryTag,
  ORDER_TAG,
  type OrderTag,
  type PriceRuleCode,
  priceRuleTag,
  readOrderTag,
  type StopLossCode,
  shortenOrderTag,
  withStopLossTag,
} from './accounts/orderTag';
export { PAPER_ACCOUNT_ID, paperTradeAccount } from './accounts/paperAccount';
export { cacheKey } from './cache/cacheKey';
export { noop } from './cache/noop';
export { chunkArray, MAX_CHUNK_SIZE } from './chunkArray';
export { followClock, now, utcDay } from './clock';
export { applyDeploymentSettings, type DeploymentSettings, deployment } from './deployment';
export {
  formatIndianCurrency,
  formatIST,
  formatIsoExpiryDate,
  formatPrice,
  indianCurrencyFormatter,
  inPaise,
  toEpochSeconds,
  toTitleCase,
} from './formats';
export { extractBrokerFromMessage } from './history/noticeBroker';
export {
  byExpiry,
  defaultContractExpirations,
  filterExpiredContracts,
  getInstrumentDetails,
  getNearestExpiryKey,
  type NearestContract,
} from './instruments/contracts';
export {
  AngleOneInstrumentIDs,
  brokerInstrumentMappings,
  GreekInstrumentIDs,
  InstrumentIDs,
  KambalaInstrumentIDs,
  KotakInstrumentIds,
  MultiTradeInstrumentIDs,
  UpstoxInstrumentIDs,
  VIXInstrumentIDs,
  ZerodhaInstrumentIDs,
} from './instruments/indexIds';
export { getLotAndFreezeQty } from './instruments/lotAndFreezeQty';
export { allowedQuantity, findNearestMultiple, roundingOf, roundToLot } from './instruments/quantities';
export { buildRollingStrikeList, type ChainStrike } from './instruments/rollingStrikes';
export {
  generateAtmOptionsCallPut,
  generateStrikePriceList,
  type Hedging,
  hedgeStrikeOf,
} from './instruments/strikes';
export {
  convertTradingSymbol,
  formatAngleOneSymbol,
  formatDate,
  formatExpiryDate,
  formatKotakToXts,
  formatTradingSymbol,
  getExpiryFilterKey,
  isoToXtsTradingSymbolData,
  parseExpiryDate,
} from './instruments/symbols';
export { ATM_TRACKED_SYMBOLS, METRICS_SYMBOLS } from './instruments/trackedUnderlyings';
export {
  DEFAULT_TICK_SIZE,
  defaultFilters,
  ExpiringInstrumentOptions,
  InstrumentFreezeQty,
  InstrumentIntervals,
  InstrumentLotSize,
  InstrumentSegment,
  instrumentKeyMap,
  OptionInstrumentSegment,
  originalInstrumentIntervals,
  stocks,
  tradesAtBse,
} from './instruments/underlyings';
export { followUserIntervals } from './instruments/userIntervals';
export {
  allIndexMetricsHistoryKey,
  allMtmHistoryKey,
  backupMtmHistoryKey,
  brokerAccountsKey,
  indexContractExpirationsKey,
  indexMetricsHistoryKey,
  mtmHistoryKey,
  navInsDataKey,
  positionsStoryKey,
  primaryBrokerKey,
  upsertProfileMutationKey,
  xtsMarketSessionKey,
} from './keys';
export { isWithinBlockedTime } from './marketWindow';
export { pause } from './pause';
export type { BrokerColumnSetting, BrokerSummarySettings, PriceRuleValues } from './records';
export {
  type AngleOneInstrument,
  type BrokerAccount,
  type BrokerServerKey,
  BrokersAlias,
  type ContractExpiration,
  type ContractExpirations,
  type ErrorNotification,
  type GreekExtraData,
  type GreekInstrument,
  type IndexMetricsSample,
  type InstrumentData,
  type InstrumentId,
  type InstrumentList,
  type KambalaInstrument,
  type KotakInstrument,
  type MoveToStrike,
  type MtmPoint,
  type MultiTradeInstrument,
  type NavInsData,
  type NoticeVariant,
  type OptionType,
  type PositionsStoryRow,
  type PriceRuleRow,
  type ProxyConfig,
  type TokenData,
  type TradingSymbol,
  type UpstoxInstrument,
  type XtsInstrument,
  type XtsMarketSession,
  type ZerodhaInstrument,
} from './records';
export { encipheredEntry, plainEntry, type StoredKey } from './storage/storedKey';
export {
  storedAccessToken,
  storedBrokerColumns,
  storedBrokerSummary,
  storedDefaultRule,
  storedDisplayRowMultiplier,
  storedEmail,
  storedHedgeDistance,
  storedHedgeFlag,
  storedInstrumentExpiry,
  storedInstrumentName,
  storedOiFlag,
  storedOrderQuantity,
  storedStrategyGroup,
} from './storedKeys';
export { choosePrimaryBroker, primaryOf } from './stores/instrumentSelection';
export { getOpenOptionPositions, type OpenOption } from './stores/openPositions';
export { clockText, intoTradingHours, timeToday } from './timeOfDay';
export { isBrokerEnableTriggredKey, userDataKey, userSettingsKey } from './user/keys';
export type { ThemeMode, UserProfile, UserSettings } from './user/records';
export { isOn, isValidValue } from './user/settingValues';
export { StateList } from './user/states';
export { setting, shownSettings } from './user/userSettings';
export { within } from './within';
