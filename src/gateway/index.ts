export { fromBase64, toBase64 } from './base64';
export { catchErrors, getOrderId, isRefusal, reasonOf } from './brokerReplies';
export { brokerRequests } from './brokerRequests';
export { greekSession } from './brokers/greek';
export { kambalaAddress } from './brokers/kambala';
export { fetchClient } from './fetchClient';
export { fetchInteractiveLogin } from './login';
export { postLogin, RefusedLogin } from './loginCall';
export { maskRepeated, maskSecrets } from './maskSecrets';
export { oneTimeCode } from './oneTimeCode';
export {
  fetchXtsBalance,
  fetchXtsCancelAllOrder,
  fetchXtsCancelOrder,
  fetchXtsModifyOrder,
  fetchXtsOrder,
  fetchXtsOrderBook,
  fetchXtsPositions,
  fetchXtsTradeBook,
  xtsCancelAllPayloads,
} from './operations';
export type {
  ApiError,
  ApiReply,
  HttpClient,
  HttpMethod,
  HttpReply,
  HttpRequest,
  LogContext,
  LoginError,
  LoginResult,
  ModifyOrderRequest,
  OrderId,
  OrderRequest,
} from './records';
export { callAPI } from './requestCore';
export { BrokerServerMapper, isWebServer, type WebServer } from './servers';
export { remainingSubscriptionsEntry, subscriptionNoticeEntry } from './storedKeys';
export { connectGateway } from './surroundings';
