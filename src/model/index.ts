export { accountLabel, streamAccountLabel } from './accountLabel';
export { catchErrors, getOrderId } from './brokerReplies';
export { cacheKey } from './cacheKey';
export { followClock, now, utcDay } from './clock';
export type { NearestContract } from './contracts';
export {
  defaultContractExpirations,
  filterExpiredContracts,
  getInstrumentDetails,
  getNearestExpiryKey,
} from './contracts';
export type { DeploymentSettings } from './deployment';
export { applyDeploymentSettings, deployment } from './deployment';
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
  indexContractExpirationsKey,
  indexMetricsHistoryKey,
  mtmHistoryKey,
  navInsDataKey,
  primaryBrokerKey,
  upsertProfileMutationKey,
} from './keys';
export { noop } from './noop';
export { extractBrokerFromMessage } from './noticeBroker';
export type { OpenOption } from './openPositions';
export { getOpenOptionPositions } from './openPositions';
export type { OrderTag, PriceRuleCode, StopLossCode } from './orderTag';
export {
  nextRetryTag,
  ORDER_TAG,
  priceRuleTag,
  readOrderTag,
  shortenOrderTag,
  withStopLossTag,
} from './orderTag';
export { PAPER_ACCOUNT_ID, paperTradeAccount } from './paperAccount';
export { findNearestMultiple } from './quantities';
export type {
  AngleOneInstrument,
  ContractExpiration,
  ContractExpirations,
  ErrorNotification,
  GreekInstrument,
  IndexMetricsSample,
  InstrumentData,
  InstrumentId,
  InstrumentList,
  KambalaInstrument,
  KotakInstrument,
  MtmPoint,
  MultiTradeInstrument,
  NavInsData,
  NoticeVariant,
  OptionType,
  PriceRuleRow,
  TradingSymbol,
  UpstoxInstrument,
  XtsInstrument,
  ZerodhaInstrument,
} from './records';
export { BrokersAlias } from './records';
export { isOn, isValidValue } from './settingValues';
export { StateList } from './states';
export type { StoredKey } from './storedKey';
export { encipheredEntry, plainEntry } from './storedKey';
export {
  storedAccessToken,
  storedDefaultRule,
  storedDisplayRowMultiplier,
  storedEmail,
  storedHedgeDistance,
  storedHedgeFlag,
  storedInstrumentExpiry,
  storedInstrumentName,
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
