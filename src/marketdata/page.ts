export { useAtmValues } from './atm/useAtmValues';
export { BrokerMarketSubscription } from './BrokerMarketSubscription';
export { AtmStraddleLabel } from './display/AtmStraddleLabel';
export { PositionLtpRefresh } from './display/PositionLtpRefresh';
export { SyntheticFutureBox } from './display/SyntheticFutureBox';
export { useMultiBrokerInstrumentQuote } from './indexQuotes';
export { useInstrumentOhlc, usePrefetchOhlc, useVixOhlc } from './ohlc';
export { useContractIEP, useContractOI, useContractQuote } from './priceHooks';
export { useWebSocketContext, WebSocketProvider } from './serverFeed/WebSocketProvider';
export { useSyntheticFuturesPrice } from './syntheticFuture';
export { registerTickHandler, type TickHandler, useTickRoutine } from './ticks';
export { InstrumentTokenStoreProvider, useInstrumentTokenStoreContext } from './tokenStore';
export { useContractQuotes, useSubscribedInstrumentQuotes } from './xts/quotes';
export { useXtsAuth, useXtsAuthToken, useXtsSubscribeLimit } from './xts/session';
export {
  useSubscribeInstrument,
  useSubscribeInstrumentMultiple,
  useSubscribeOptionContracts,
} from './xts/subscriptions';
