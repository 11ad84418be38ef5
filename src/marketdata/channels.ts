import type {
  OhlcRecord,
  PriceBatch,
  XtsInstrumentRef,
  XtsMarketLoginReply,
  XtsQuotesReply,
  XtsSubscriptionReply,
} from './records';

/** A call to the XTS market API: the body, the market token and the full address. */
export interface XtsMarketCall<Body> {
  reqPayload: Body;
  authToken: string;
  marketUrl: string;
}

interface XtsSubscriptionBody {
  instruments: XtsInstrumentRef[];
  xtsMessageCode: 1501;
}

interface XtsQuotesBody {
  instruments: XtsInstrumentRef[];
  xtsMessageCode: 1512;
  publishFormat: 'JSON';
}

export interface MarketDataRequests {
  authenticateXts: (call: { url: string; appKey: string; secretKey: string }) => {
    data: XtsMarketLoginReply;
  };
  fetchXtsQuotes: (call: XtsMarketCall<XtsQuotesBody>) => { data: XtsQuotesReply };
  fetchXtSubscribeInstrument: (call: XtsMarketCall<XtsSubscriptionBody>) => { data: XtsSubscriptionReply };
  fetchXtsUnSubscribeInstrument: (call: XtsMarketCall<XtsSubscriptionBody>) => { data: unknown };
  fetchOHLCData: (address: string) => { data: OhlcRecord };

  /** Takes an `XtsMarketSocketRequest` as JSON text. */
  wsXtsMarket: (request: string) => void;
  dcXtsMarket: () => void;
  wsAngleOneMarket: (connection: { brokerId: number; url: string }) => void;
  dcwsAngleOneMarket: () => void;
  /** Answers `scheduled` when the feed waits for the market to open. */
  wsServer: (address: string) => { scheduled: true } | undefined;
  dcwsServer: () => void;
}

export interface MarketDataMessages {
  reconnectMarket: [];
  'send-angleOne-socket-message': [text: string];
  'send-server-socket-message': [text: string];
}

/**
 * Why a connection has ended. A `reason` comes only when the other side or the network ended it; the answer
 * to the page's own request has none.
 */
export interface SocketDisconnect {
  disconnected: boolean;
  reason?: string;
  error?: string;
}

export interface MarketDataPushes {
  joined: [{ connected: true }];
  connect_error: [error: unknown];
  'xts-binary-packet': [prices: PriceBatch];
  /** The XTS market socket has ended. Closing an AngelOne account's order socket is answered here, too. */
  disconnect: [SocketDisconnect];

  [open: `onopen-angleone-market-${number}`]: [];
  [message: `onmessage-angleone-market-${number}`]: [prices: PriceBatch];
  [error: `onerror-angleone-market-${number}`]: [{ message: string; isRateLimited: boolean }];
  [close: `onClose-angleone-market-${number}`]: [{ code: number; reason: string }];
  'disconnect-angleone-market': [{ disconnected: true }];

  'onopen-serverws': [];
  'onmessage-serverws': [text: string];
  'onerror-serverws': [message: string];
  'onClose-serverws': [{ code: number; reason: string }];
  'disconnect-serverws': [SocketDisconnect];
}
