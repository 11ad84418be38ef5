export { AtmMove, isAtmOld } from './atm/atmMove';
export { useAtmUpdate, useAtmValues } from './atm/useAtmValues';
export { BrokerMarketSubscription } from './BrokerMarketSubscription';
export { AtmStraddleLabel } from './display/AtmStraddleLabel';
export { PositionLtpRefresh } from './display/PositionLtpRefresh';
export { SyntheticFutureBox } from './display/SyntheticFutureBox';
export { greekAddress, greekLogin, greekRequest, greekText } from './feeds/greekSocket';
export { authorizeUpstox } from './feeds/upstoxAuthorize';
export { createFrameBatch } from './frameBatch';
export { useMultiBrokerInstrumentQuote } from './indexQuotes';
export { onLostLine } from './line/lostLines';
export type { Line, LinePlan } from './line/openLine';
export { arePricesOld, beginCatchUp, isBehind, registerCatchUp, waitingPrices } from './line/priceLine';
export { onRenewal, renewLines, useRenewals } from './line/renewal';
export { hasSleptSince, watchForSleep } from './line/sleep';
export type { Frame } from './line/socket';
export {
  createStandingNotice,
  isSessionMissed,
  standingNotice,
  useStandingNotice,
} from './line/standingNotice';
export { untilCaughtUp } from './line/untilCaughtUp';
export { useLine } from './line/useLine';
export { type LineWatch, reportNoSession, watchLine } from './line/watchLine';
export { useIndexMetricsRecorder } from './metrics/useIndexMetricsRecorder';
export { useInstrumentOhlc, usePrefetchOhlc, useVixOhlc } from './ohlc';
export { useContractIEP, useContractOI, useContractQuote } from './priceHooks';
export { arePricesFlowing, isMarketOpen, sinceFirstPrice, sinceLastMove } from './priceMoves';
export { useWebSocketContext, WebSocketProvider } from './serverFeed/WebSocketProvider';
export { useSyntheticFuturesPrice } from './syntheticFuture';
export { registerTickHandler } from './tickHandler';
export { useTickRoutine } from './ticks';
export { InstrumentTokenStoreProvider } from './tokenStore';
export { type PricedOptions, usePricedOptions } from './usePricedOptions';
export { type PriceLegs, usePriceLegs } from './usePriceLegs';
export { useContractQuotes } from './xts/quotes';
export { useLoginAgain, useXtsAuthToken, useXtsSubscribeLimit } from './xts/session';
export { useSubscribeInstrument } from './xts/subscriptions';
