import type { BrokerAccount } from '../../../model';
import type { GatewayRequests } from '../../channels';
import type { ApiError, ModifyOrderRequest, OrderId, OrderRequest } from '../../records';

/** What each call to one broker must look like on the wire. A new case is a few lines of data. */
export interface WireData {
  account: Partial<BrokerAccount>;
  /** Besides the default ones; they hold for every request that names none of its own. */
  headers: Record<string, string>;
  cases: WireCase[];
}

export interface WireCase {
  name: string;
  call: keyof GatewayRequests;
  /** What is asked, in the words that all brokers share. */
  reqPayload?: unknown;
  order_ids?: OrderId[];
  /** In place of the account's own fields. */
  account?: Partial<BrokerAccount>;
  /** The requests that go out, in their order. */
  sent: SentRequest[];
  /** At least this is answered. */
  answer?: unknown;
  /** In place of an answer: at least this is in the `ApiError`. */
  failure?: Partial<ApiError>;
}

interface SentRequest {
  /** Method and address. */
  to: string;
  /** All headers, where they are not those of the broker. */
  headers?: Record<string, string>;
  /**
   * JSON and forms as their record. The field "jData" of a form is read, too. A text that begins with "jData="
   * and one in base64 are the records {"jData=": …} and {base64: …}.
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

/** Every kind but XTS must refuse it, since it would reach the market at once. */
export const stopOrderIsRefused: WireCase = {
  name: 'a stop-loss order is not sent',
  call: 'fetchXtsOrder',
  reqPayload: stopOrder,
  sent: [],
  failure: { statusCode: 400, isError: true },
};

/** Without a side, nothing may be guessed. */
export const changeWithoutSideIsRefused: WireCase = {
  name: 'a change of an order whose side is unknown is not sent',
  call: 'fetchXtsModifyOrder',
  reqPayload: { ...change, transactionType: undefined },
  sent: [],
  failure: { statusCode: 400, isError: true },
};
