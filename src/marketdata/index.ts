export type { SocketDisconnect, XtsQuotesBody, XtsSubscriptionBody } from './channels';
export { isBetween315And335 } from './closingSession';
export { debounce } from './debounce';
export { feedIndexIds, feedVixId } from './feedIds';
export {
  atmValuesKey,
  equilibriumPriceKey,
  ohlcKey,
  openInterestKey,
  quoteKey,
  quotesMutationKey,
  subscribeContractsMutationKey,
  subscribeMutationKey,
  subscriptionLimitKey,
  syntheticFuturesPriceKey,
  xtsMarketLoginKey,
} from './keys';
export type {
  AtmValues,
  AtmValuesEntry,
  EquilibriumPriceRecord,
  InstrumentId,
  InstrumentToSubscribe,
  MarketTick,
  OhlcRecord,
  OpenInterestRecord,
  PriceBatch,
  SubscriptionLimitNotice,
  XtsInstrumentRef,
  XtsMarketLoginReply,
  XtsMarketSocketRequest,
  XtsQuotesReply,
  XtsSubscriptionReply,
} from './records';
export { remainingSubscriptionsEntry, subscriptionNoticeEntry } from './storedKeys';
