import type { BrokerAccount } from '../../../model';
import type { GatewayRequests } from '../../channels';
import type { ApiError, ModifyOrderRequest, OrderId, OrderRequest } from '../../records';

/** What each call to one broker must look like on the wire. A new case is a few lines of data. */
export interface WireData {
  account: Partial<BrokerAccount>;
  /** The headers besides the default ones, for every request that does not list its own. */
  headers: Record<string, string>;
  cases: WireCase[];
}

export interface WireCase {
  name: string;
  call: keyof GatewayRequests;
  /** What is asked, in the words that all brokers share. */
  reqPayload?: unknown;
  order_ids?: OrderId[];
  /** Fields that replace those of the account. */
  account?: Partial<BrokerAccount>;
  /** The requests that go out, in their order. */
  sent: SentRequest[];
  /** The answer holds at least this. */
  answer?: unknown;
  /** The call fails instead, and its `ApiError` holds at least this. */
  failure?: Partial<ApiError>;
}

interface SentRequest {
  /** Method and address. */
  to: string;
  /** All headers, where they differ from the broker's usual ones. */
  headers?: Record<string, string>;
  /**
   * JSON and forms are written as their record, and the field "jData" of a form as the record in it. A text that begins
   * with "jData=" is written as {"jData=": …}, a text in base64 as {base64: …}.
   */
  body?: unknown;
  reply?: unknown;
  status?: number;
}

export const defaultHeaders = {
  'Content-Type': 'application/json',
  'Cache-Control': 'no-store, no-cache, must-revalidate',
  Pragma: 'no-cache',
  Expires: '0',
  websiteCode: 'user',
};

/** 130 units of a NIFTY call, bought at a limit, under a tag that is too long for most brokers. */
export const limitOrder: OrderRequest = {
  exchangeSegment: 'NSEFO',
  exchangeInstrumentID: 45001,
  tradingSymbol: 'NIFTY 11AUG2026 CE 24500',
  orderSide: 'BUY',
  orderQuantity: 130,
  lotSize: 65,
  orderType: 'LIMIT',
  limitPrice: 101.5,
  stopPrice: 0,
  productType: 'NRML',
  timeInForce: 'DAY',
  disclosedQuantity: 0,
  clientID: '*****',
  orderUniqueIdentifier: 'PV PC 24500 R1 ABCDEF',
};

/** 40 units of a SENSEX put, sold at the market. */
export const marketOrder: OrderRequest = {
  ...limitOrder,
  exchangeSegment: 'BSEFO',
  exchangeInstrumentID: 86001,
  tradingSymbol: 'SENSEX 13AUG2026 PE 81000',
  orderSide: 'SELL',
  orderQuantity: 40,
  lotSize: 20,
  orderType: 'MARKET',
  limitPrice: 0,
  orderUniqueIdentifier: 'PV',
};

export const stopOrder: OrderRequest = { ...limitOrder, orderType: 'StopLimit', stopPrice: 101.5 };

/** The limit of an order at BSE is moved. */
export const change: ModifyOrderRequest = {
  appOrderID: '1100000012345678901',
  modifiedOrderType: 'LIMIT',
  modifiedLimitPrice: 99.05,
  modifiedOrderQuantity: 40,
  modifiedStopPrice: 0,
  modifiedProductType: 'NRML',
  modifiedTimeInForce: 'DAY',
  modifiedDisclosedQuantity: 0,
  orderUniqueIdentifier: 'PV',
  instrument_token: 86001,
  tradingSymbol: 'SENSEX 13AUG2026 PE 81000',
  transactionType: 'SELL',
  exchangeSegment: 'BSEFO',
};

/** Every broker but XTS must refuse a stop-loss order, since it would reach the market at once. */
export const stopOrderIsRefused: WireCase = {
  name: 'a stop-loss order is not sent',
  call: 'fetchXtsOrder',
  reqPayload: stopOrder,
  sent: [],
  failure: { statusCode: 400, isError: true },
};

/** The side of an order must never be guessed. */
export const changeWithoutSideIsRefused: WireCase = {
  name: 'a change of an order whose side is unknown is not sent',
  call: 'fetchXtsModifyOrder',
  reqPayload: { ...change, transactionType: undefined },
  sent: [],
  failure: { statusCode: 400, isError: true },
};
