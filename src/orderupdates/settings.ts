/** Where the brokers report orders, for those whose address does not come with the account. */
export interface OrderUpdatesSettings {
  zerodhaTickerUrl: string;
  /** The Upstox API that hands out the address of its portfolio stream. */
  upstoxOrdersApiUrl: string;
  kotakOrderSocketUrl: string;
  angelOneOrderSocketUrl: string;
}
