/** Where the prices come from. Every address may name its port. */
export interface MarketDataSettings {
  /** MultiTrade's broadcast service. If the address names no port, the broker's own is used (31103, on paper 31102). */
  multiTradeBroadcastUrl: string;
  /** Pavona's own feed of open interest and equilibrium prices. */
  serverFeedUrl: string;
  /** The public service that knows the day's high, low and previous close. */
  priceFeedUrl: string;
  /** The Upstox API that hands out the address of its market feed. */
  upstoxMarketApiUrl: string;
  kotakMarketSocketUrl: string;
  angelOneMarketSocketUrl: string;
}
