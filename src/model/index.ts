export { accountLabel, streamAccountLabel } from './accounts/accountLabel';
export { hasPositionFilter, isDayWise } from './accounts/dayWise';
export { inUserOrder } from './accounts/inUserOrder';
export { netQuantityIn } from './accounts/netQuantityIn';
export {
  nextRetryTag,
  ORDER_TAG,
  type PriceRuleCode,
  priceRuleTag,
  readOrderTag,
  type StopLossCode,
  shortenOrderTag,
  withStopLossTag,
} from './accounts/orderTag';
export { PAPER_ACCOUNT_ID, paperTradeAccount } from './accounts/paperAccount';
export { shownAccount } from './accounts/shownAccount';
export { takesPart } from './accounts/takesPart';
export { cacheKey } from './cache/cacheKey';
export { noop } from './cache/noop';
export { perPage } from './cache/perPage';
export { chunkArray, MAX_CHUNK_SIZE } from './chunkArray';
export { followClock, isAtForeignTime, now, utcDay } from './clock';
export { applyDeploymentSettings, type DeploymentSettings, deployment } from './deployment';
export {
  formatIndianCurrency,
  formatIST,
  formatIsoExpiryDate,
  indianCurrencyFormatter,
  inPaise,
  toEpochSeconds,
} from './formats';
export { freshKey } from './freshKey';
export { extractBrokerFromMessage } from './history/noticeBroker';
export {
  byExpiry,
  defaultContractExpirations,
  endOfLastDay,
  getInstrumentDetails,
  getNearestExpiryKey,
  hasExpired,
  isPastTrading,
} from './instruments/contracts';
export {
  AngleOneInstrumentIDs,
  brokerInstrumentMappings,
  GreekInstrumentIDs,
  InstrumentIDs,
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
  atStrike,
  type Contract,
  contractOf,
  formatAngleOneSymbol,
  formatDate,
  formatExpiryDate,
  formatTradingSymbol,
  getExpiryFilterKey,
  isoToXtsTradingSymbolData,
  optionSymbol,
  parseExpiryDate,
  readSymbol,
  seriesOf,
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
  OptionInstrumentSegment,
  originalInstrumentIntervals,
  stocks,
  tradesAtBse,
} from './instruments/underlyings';
export { bringsOtherInterval, followUserIntervals } from './instruments/userIntervals';
export {
  backupMtmHistoryKey,
  brokerAccountsKey,
  indexContractExpirationsKey,
  indexMetricsHistoryKey,
  mtmHistoryKey,
  navInsDataKey,
  type PositionsStory,
  positionsStoryKey,
  primaryBrokerKey,
  xtsMarketSessionKey,
} from './keys';
export { tradingHours } from './marketWindow';
export { pause } from './pause';
export type { BrokerColumnSetting, BrokerSummarySettings, PriceRuleValues } from './records';
export {
  type AngleOneInstrument,
  type BrokerAccount,
  type BrokerServerKey,
  BrokersAlias,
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
  type LiveBrokerKind,
  type MoveToStrike,
  type MtmPoint,
  type MultiTradeInstrument,
  type NavInsData,
  type NoticeVariant,
  type OptionType,
  type PositionsStoryRow,
  type PriceRuleRow,
  type ProxyConfig,
  type ShownAccount,
  type Side,
  type TokenData,
  type TradingSymbol,
  type UpstoxInstrument,
  type XtsInstrument,
  type XtsMarketSession,
  type ZerodhaInstrument,
} from './records';
export { decipher, encipher } from './storage/passphrase';
export type { StoredKey } from './storage/storedKey';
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
export { clockText, intoTradingHours, timeToday, twoDigits } from './timeOfDay';
export { isBrokerEnableTriggredKey, userSettingsKey } from './user/keys';
export type { ThemeMode, UserSettings } from './user/records';
export { isOn, isValidValue } from './user/settingValues';
export { StateList } from './user/states';
export { setting, shownSettings } from './user/userSettings';
export { within } from './within';
