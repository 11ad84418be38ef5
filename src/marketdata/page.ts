export { AtmMove } from './atm/atmMove';
export { useAtmUpdate, useAtmValues } from './atm/useAtmValues';
export { BrokerMarketSubscription } from './BrokerMarketSubscription';
export { AtmStraddleLabel } from './display/AtmStraddleLabel';
export { PositionLtpRefresh } from './display/PositionLtpRefresh';
export { SyntheticFutureBox } from './display/SyntheticFutureBox';
export { greekAddress, greekLogin, greekRequest, greekText } from './feeds/greekSocket';
export { authorizeUpstox } from './feeds/upstoxAuthorize';
export { createFrameBatch } from './frameBatch';
export { useMultiBrokerInstrumentQuote } from './indexQuotes';
export { isMarketOpen } from './isMarketOpen';
export { onLostLine } from './line/lostLines';
export type { Line, LinePlan } from './line/openLine';
export { registerCatchUp } from './line/priceLine';
export { onRenewal, renewLines, useRenewals } from './line/renewal';
export type { Frame } from './line/socket';
export { createStandingNotice, useStandingNotice } from './line/standingNotice';
export { useLine } from './line/useLine';
export { type LineWatch, reportNoSession, watchLine } from './line/watchLine';
export { useIndexMetricsRecorder } from './metrics/useIndexMetricsRecorder';
export { useInstrumentOhlc, usePrefetchOhlc, useVixOhlc } from './ohlc';
export { useContractIEP, useContractOI, useContractQuote } from './priceHooks';
export { useWebSocketContext, WebSocketProvider } from './serverFeed/WebSocketProvider';
export { useSyntheticFuturesPrice } from './syntheticFuture';
export { registerTickHandler } from './tickHandler';
export { priceMoves, useTickRoutine } from './ticks';
export { InstrumentTokenStoreProvider } from './tokenStore';
export { type PricedOptions, usePricedOptions } from './usePricedOptions';
export { type PriceLegs, usePriceLegs } from './usePriceLegs';
export { useContractQuotes } from './xts/quotes';
export { useLoginAgain, useXtsAuth, useXtsAuthToken, useXtsSubscribeLimit } from './xts/session';
export {
  useSubscribeInstrument,
  useSubscribeInstrumentMultiple,
} from './xts/subscriptions';
