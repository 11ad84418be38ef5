export { type Batch, createBatch } from './batch';
export { isBetween315And335 } from './closingSession';
export { debounce } from './debounce';
export { feedIndexIds, feedVixId, sendsSpotPrice } from './feedIds';
export { parseAngelOneLtpPackets } from './feeds/angelOnePackets';
export { createAngelOneSubscriptions } from './feeds/angelOneSubscriptions';
export {
  allOhlcKey,
  atmValuesKey,
  equilibriumPriceKey,
  ohlcKey,
  openInterestKey,
  quoteKey,
  subscriptionLimitKey,
  syntheticFuturesPriceKey,
} from './keys';
export { watchAttempts } from './line/patience';
export { readPresentQuote, readQuote, readQuoteOfToday, writeQuote } from './quotes';
export type {
  AtmValues,
  AtmValuesEntry,
  MarketTick,
  OhlcRecord,
  PriceBatch,
  XtsMarketLoginReply,
} from './records';
