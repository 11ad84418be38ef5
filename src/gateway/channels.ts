import type { BrokerAccount } from '../model/records';
import type {
  ApiReply,
  LogContext,
  LoginError,
  LoginResult,
  ModifyOrderRequest,
  OrderId,
  OrderRequest,
} from './records';

/** A call on one account: what is asked, and the account. */
interface AccountCall<Payload> {
  reqPayload: Payload;
  broker: BrokerAccount;
}

/** Body of an XTS request that cancels all orders of one segment. */
export interface XtsCancelAllBody {
  exchangeSegment: string;
  /** 0: every contract. */
  exchangeInstrumentID: number;
}

/** What the brokers can be asked. Every answer is the broker's own reply. */
export interface GatewayRequests {
  fetchXtsOrder: (call: AccountCall<OrderRequest> & { logContext?: LogContext }) => ApiReply;
  fetchXtsModifyOrder: (call: AccountCall<ModifyOrderRequest>) => ApiReply;
  fetchXtsCancelOrder: (call: AccountCall<OrderId>) => ApiReply;
  fetchXtsCancelAllOrder: (call: AccountCall<XtsCancelAllBody | null> & { order_ids: OrderId[] }) => ApiReply;
  fetchXtsPositions: (call: AccountCall<{ clientId?: string; isNetWise?: unknown }>) => ApiReply;
  fetchXtsOrderBook: (call: AccountCall<{ clientId?: string }>) => ApiReply;
  fetchXtsTradeBook: (call: AccountCall<{ clientId?: string }>) => ApiReply;
  fetchXtsBalance: (call: AccountCall<{ userId?: string }>) => ApiReply;
  fetchInteractiveLogin: (account: Partial<BrokerAccount>) => LoginResult | LoginError;
  authenticateInteractiveXts: (call: {
    url: string;
    appKey: string;
    secretKey: string;
  }) => ApiReply & { connectionString: string };
}
