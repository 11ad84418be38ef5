import { type BrokerAccount, BrokersAlias, type GreekExtraData, isOn, readSymbol } from '../../model';
import { fromBase64, toBase64 } from '../base64';
import { checkGreekLoginError } from '../loginChecks';
import type { ModifyOrderRequest } from '../records';
import { parseBody } from '../replyBody';
import { callAPI } from '../requestCore';
import { log } from '../surroundings';
import type { AccountToLogIn, BrokerAdapter, BrokerCall, LoginReply } from './adapter';
import { hasLimit, LOGIN_TIMEOUT, text } from './fields';

/** For a dealer's login, bodies, queries and replies are all in base64. */
const wrapBody = (body: object, { isDealer }: AccountToLogIn): object | string =>
  isOn(isDealer) ? toBase64(JSON.stringify(body)) : body;

/** A dealer's reply that cannot be read stays as it came. */
const readReply = (reply: unknown, { isDealer }: AccountToLogIn): unknown => {
  if (!isOn(isDealer) || typeof reply !== 'string') return reply;
  const text = fromBase64(reply);
  return text === undefined ? reply : parseBody(text, reply);
};

export const greek: BrokerAdapter = {
  wrapBody,
  readReply,

  orderBody: (order, account) => {
    const isNse = order.exchangeSegment === 'NSEFO';
    return envelope('NewOrderRequest', {
      gtoken: '',
      token: text(order.exchangeInstrumentID),
      segment: isNse ? '2' : '5',
      side: order.orderSide === 'BUY' ? '1' : '2',
      gcid: text(greekSession(account).gcid),
      validity: '0',
      price: text(order.limitPrice),
      exchange: isNse ? 'NSE' : 'BSE',
      disclosed_qty: '0',
      tradeSymbol: underlyingOf(order.tradingSymbol),
      lot: text(lotsOf(order.orderQuantity, order)),
      order_type: hasLimit(order.limitPrice) ? '1' : '2',
      product: '0',
      qty: text(order.orderQuantity),
      is_post_closed: '0',
      is_preopen_order: '0',
      is_restapi: '1',
      iprocli: isOn(account.isClient) ? '1' : '2',
      AccountNumber: text(account.client_code),
      algoId: '',
      strategyName: 'GREEKSOFT',
      // Greek alone keeps tags of any length.
      tag: text(order.orderUniqueIdentifier),
    });
  },
  placeOrder: (account) => ({ url: `${account.MarketUrl}/NewOrderRequest` }),

  modifyBody: (change, account) =>
    envelope('ModifyOrderRequest', {
      trigger_price: '0',
      gcid: text(greekSession(account).gcid),
      validity: '0',
      price: change.modifiedLimitPrice || '0',
      disclosed_qty: '0',
      order_type: hasLimit(change.modifiedLimitPrice) ? '1' : '2',
      qty: change.modifiedOrderQuantity,
      lot: lotsOf(change.modifiedOrderQuantity, change),
      gorderid: text(change.appOrderID),
      amo: '0',
      gtdExpiry: 0,
    }),
  modifyOrder: (account) => ({ url: `${account.MarketUrl}/SmallModifyOrderRequest` }),
  cancelOrder: (account, orderId) => ({
    method: 'delete',
    url: `${account.MarketUrl}/Order/${orderId}`,
    body: {},
  }),

  positions: (account, { isNetWise }) => {
    const { gscid } = greekSession(account);
    const type = isOn(isNetWise) ? '&type=expiry' : '';
    return read(account, 'getStrategyNameWiseNetPositionDetail', `gscid=${text(gscid)}${type}`);
  },
  orderBook: (account) => readOrders(account, 'ALL'),
  tradeBook: (account) => readOrders(account, 'Traded'),
  balance: (account) => {
    const { gcid, sessionId } = greekSession(account);
    return {
      url: `${account.MarketUrl}/MarginDetailRequest`,
      body: {
        request: {
          FormFactor: 'M',
          data: { gcid: text(gcid), sessionId, segment: 2, exchange_type: '-1' },
          svcGroup: 'portfolio',
          svcVersion: '1.0.0',
          streaming_type: 'MarginDetailRequest',
          request_type: 'subscribe',
        },
      },
    };
  },
};

const envelope = (streaming_type: string, data: Record<string, unknown>) => ({
  request: { data, response_format: 'json', request_type: 'subscribe', streaming_type },
});

/** The session record that the login has given. */
export const greekSession = (account: BrokerAccount): GreekExtraData => {
  const { extra_data } = account.token ?? {};
  return typeof extra_data === 'string' ? JSON.parse(extra_data || '{}') : (extra_data ?? {});
};

const underlyingOf = (tradingSymbol: string | undefined): string =>
  readSymbol(text(tradingSymbol)).underlying;

const lotsOf = (
  quantity: number,
  { lotSize, tradingSymbol }: Pick<ModifyOrderRequest, 'lotSize' | 'tradingSymbol'>,
): number => {
  if (lotSize) return quantity / lotSize;
  throw new Error(
    `The lot size of "${underlyingOf(tradingSymbol)}" is not known, so the order was not sent.`,
  );
};

const read = (account: BrokerAccount, service: string, query: string): BrokerCall => ({
  method: 'get',
  url: `${account.MarketUrl}/${service}?${isOn(account.isDealer) ? toBase64(query) : query}`,
});

const readOrders = (account: BrokerAccount, which: 'ALL' | 'Traded'): BrokerCall => {
  const { gcid, gscid } = greekSession(account);
  const client = `exchangeType=ALL&ClientCode=${text(gcid)}`;
  const orders = `Order_Status=${which}&Ordertype=${which}&gscid=${text(gscid)}`;
  return read(account, 'getOrderBookDetailWithLegV2', `${client}&${orders}`);
};

/** The parts of Greek's login replies that are read here; every one of them may be missing. */
interface GreekReply {
  response?: {
    sessionId?: string;
    data?: Pick<GreekExtraData, 'gcid' | 'Apollo_Port' | 'Iris_Port' | 'cCategory'> & {
      mappedretailersdata?: { cGreekUserOrInvestorId: string }[];
    };
  };
}

/**
 * Four calls open a session: its token, the user's client id, the ports of the streams and the session id. A
 * fifth asks a client account for the client codes that it may trade for.
 */
export const greekLogin = async (account: AccountToLogIn): Promise<LoginReply> => {
  const { InteractiveUrl, MarketUrl, marketUserId: gscid, proxyConfig } = account;
  const brokerName = BrokersAlias.GREEK;
  const login = await callAPI<LoginReply & { sessionToken?: string }>({
    url: `${InteractiveUrl}/auth/greek/sessiontoken`,
    data: { username: account.MarketApiKey, password: account.MarketSecretKey, validFor: '10d' },
    brokerName,
    proxyConfig,
    timeout: LOGIN_TIMEOUT,
  });
  // Without a token the other calls would only fail, and hide the reason.
  if (checkGreekLoginError(login)) return login;
  const authToken = login.sessionToken;
  const ask = async (service: string, request: object, timeout?: number): Promise<GreekReply['response']> => {
    const data = wrapBody({ request }, account);
    const url = `${MarketUrl}/${service}`;
    const reply = await callAPI({ url, data, authToken, brokerName, proxyConfig, timeout });
    return (readReply(reply, account) as GreekReply).response;
  };

  const client = await ask('getLoginInfo', {
    svcVersion: '1.0.0',
    svcGroup: 'Login',
    svcName: 'getLoginInfo',
    data: { gscid },
  });
  const flags = await ask(
    'getFlagValues',
    { svcVersion: '1.0.0', svcGroup: '', svcName: 'getFlagValues', gscid, assetType: '', data: {} },
    LOGIN_TIMEOUT,
  );
  const opened = await ask('getSessionId', {
    data: {
      pan_dob: '01/01/1901',
      gscid,
      userType: 'Customer',
      brokerid: '1',
      version_no: '1.0.1.10',
      encryptionType: '1',
    },
    svcName: 'getSessionId',
    svcGroup: 'Login',
  });

  const { Apollo_Port, Iris_Port, cCategory } = flags?.data ?? {};
  if (opened?.sessionId) {
    login.token_Data = {
      interactive_url: InteractiveUrl,
      interactive_token: authToken,
      extra_data: {
        sessionId: opened.sessionId,
        gscid,
        gcid: client?.data?.gcid,
        Apollo_Port,
        Iris_Port,
        cCategory,
      },
    };
  }
  if (isOn(account.isClient)) {
    const clientCodes = await fetchClientCodes(account, authToken);
    if (clientCodes && login.token_Data) login.result = { clientCodes };
  }
  return login;
};

/** This call uses plain JSON, also for dealers. If it fails, the login goes on without the client codes. */
const fetchClientCodes = async (
  account: AccountToLogIn,
  authToken?: string,
): Promise<string[] | undefined> => {
  const { MarketUrl, marketUserId: gscid, proxyConfig } = account;
  const request = { data: { gscid }, svcGroup: 'json', svcVersion: '1.0.0', svcName: 'getMappedRetailers' };
  try {
    const url = `${MarketUrl}/getMappedRetailers`;
    const reply = await callAPI<GreekReply>({
      url,
      data: { request },
      authToken,
      proxyConfig,
      timeout: LOGIN_TIMEOUT,
    });
    return reply.response?.data?.mappedretailersdata?.map((client) => client.cGreekUserOrInvestorId);
  } catch (failure) {
    log('error', 'Failed to fetch client codes', { error: failure });
    return undefined;
  }
};
