export { accountLabel, streamAccountLabel } from './accountLabel';
export { cacheKey } from './cacheKey';
export { chunkArray, MAX_CHUNK_SIZE } from './chunkArray';
export { followClock, now, utcDay } from './clock';
export {
  defaultContractExpirations,
  filterExpiredContracts,
  getInstrumentDetails,
  getNearestExpiryKey,
  type NearestContract,
} from './contracts';
export { applyDeploymentSettings, type DeploymentSettings, deployment } from './deployment';
export {
  formatIndianCurrency,
  formatIST,
  formatIsoExpiryDate,
  formatPrice,
  indianCurrencyFormatter,
  toEpochSeconds,
  toTitleCase,
} from './formats';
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
} from './indexIds';
export { choosePrimaryBroker } from './instrumentSelection';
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
export { noop } from './noop';
export { extractBrokerFromMessage } from './noticeBroker';
export { getOpenOptionPositions, type OpenOption } from './openPositions';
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
} from './orderTag';
export { PAPER_ACCOUNT_ID, paperTradeAccount } from './paperAccount';
export { findNearestMultiple } from './quantities';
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
export { buildRollingStrikeList, type ChainStrike } from './rollingStrikes';
export { isOn, isValidValue } from './settingValues';
export { StateList } from './states';
export { encipheredEntry, plainEntry, type StoredKey } from './storedKey';
export {
  storedAccessToken,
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
export { generateAtmOptionsCallPut, generateStrikePriceList, hedgeRoundOff } from './strikes';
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
} from './symbols';
export { ATM_TRACKED_SYMBOLS } from './trackedUnderlyings';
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
} from './underlyings';
export { isBrokerEnableTriggredKey, userDataKey, userSettingsKey } from './user/keys';
export type { ThemeMode, UserProfile, UserSettings } from './user/records';
export { setting, shownSettings } from './user/userSettings';
