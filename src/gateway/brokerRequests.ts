import { authenticateInteractiveXts } from './brokers/xts';
import type { GatewayRequests } from './channels';
import { fetchInteractiveLogin } from './login';
import {
  fetchXtsBalance,
  fetchXtsCancelAllOrder,
  fetchXtsCancelOrder,
  fetchXtsModifyOrder,
  fetchXtsOrder,
  fetchXtsOrderBook,
  fetchXtsPositions,
  fetchXtsTradeBook,
} from './operations';

type BrokerRequests = {
  [Name in keyof GatewayRequests]: (
    ...values: Parameters<GatewayRequests[Name]>
  ) => Promise<ReturnType<GatewayRequests[Name]>>;
};

/**
 * Each function takes what the channel of the same name carries. The main process answers the channel with it; a page
 * in a plain browser has no channels, and calls it directly.
 */
export const brokerRequests: BrokerRequests = {
  fetchXtsOrder: ({ reqPayload, broker, logContext }) => fetchXtsOrder(reqPayload, broker, logContext),
  fetchXtsModifyOrder: ({ reqPayload, broker }) => fetchXtsModifyOrder(reqPayload, broker),
  fetchXtsCancelOrder: ({ reqPayload, broker }) => fetchXtsCancelOrder(reqPayload, broker),
  fetchXtsCancelAllOrder: ({ reqPayload, broker, order_ids }) =>
    fetchXtsCancelAllOrder(reqPayload, broker, order_ids),
  fetchXtsPositions: ({ reqPayload, broker }) => fetchXtsPositions(reqPayload, broker),
  fetchXtsOrderBook: ({ reqPayload, broker }) => fetchXtsOrderBook(reqPayload, broker),
  fetchXtsTradeBook: ({ reqPayload, broker }) => fetchXtsTradeBook(reqPayload, broker),
  fetchXtsBalance: ({ reqPayload, broker }) => fetchXtsBalance(reqPayload, broker),
  fetchInteractiveLogin,
  authenticateInteractiveXts,
};
