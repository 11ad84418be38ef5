import { change, defaultHeaders, limitOrder, marketOrder, stopOrderIsRefused, type WireData } from './wire';

const envelope = (streaming_type: string, data: object) => ({
  request: { data, response_format: 'json', request_type: 'subscribe', streaming_type },
});

const order = {
  gtoken: '',
  token: '45001',
  segment: '2',
  side: '1',
  gcid: 'G1',
  validity: '0',
  price: '101.5',
  exchange: 'NSE',
  disclosed_qty: '0',
  tradeSymbol: 'NIFTY',
  lot: '2',
  order_type: '1',
  product: '0',
  qty: '130',
  is_post_closed: '0',
  is_preopen_order: '0',
  is_restapi: '1',
  iprocli: '2',
  AccountNumber: '',
  algoId: '',
  strategyName: 'GREEKSOFT',
  tag: 'PV PC 24500 R1 ABCDEF',
};

const funds = {
  request: {
    FormFactor: 'M',
    data: { gcid: 'G1', sessionId: 'S1', segment: 2, exchange_type: '-1' },
    svcGroup: 'portfolio',
    svcVersion: '1.0.0',
    streaming_type: 'MarginDetailRequest',
    request_type: 'subscribe',
  },
};

const plainText = { ...defaultHeaders, 'Content-Type': 'text/plain', authorization: 'session' };

const login = {
  brokerServer: 'Greek-Other',
  InteractiveUrl: 'https://token.greek.test',
  MarketApiKey: 'name',
  MarketSecretKey: 'word',
  marketUserId: 'U1',
};

const tokenStep = {
  to: 'POST https://token.greek.test/auth/greek/sessiontoken',
  headers: defaultHeaders,
  body: { username: 'name', password: 'word', validFor: '10d' },
  reply: { sessionToken: 'session' },
};

const clientStep = {
  to: 'POST https://greek.test/getLoginInfo',
  body: {
    request: { svcVersion: '1.0.0', svcGroup: 'Login', svcName: 'getLoginInfo', data: { gscid: 'U1' } },
  },
  reply: { response: { data: { gcid: 'G1' } } },
};

const flagsStep = {
  to: 'POST https://greek.test/getFlagValues',
  body: {
    request: {
      svcVersion: '1.0.0',
      svcGroup: '',
      svcName: 'getFlagValues',
      gscid: 'U1',
      assetType: '',
      data: {},
    },
  },
  reply: { response: { data: { Apollo_Port: 1, Iris_Port: 2, cCategory: 'A' } } },
};

const sessionStep = {
  to: 'POST https://greek.test/getSessionId',
  body: {
    request: {
      data: {
        pan_dob: '01/01/1901',
        gscid: 'U1',
        userType: 'Customer',
        brokerid: '1',
        version_no: '1.0.1.10',
        encryptionType: '1',
      },
      svcName: 'getSessionId',
      svcGroup: 'Login',
    },
  },
  reply: { response: { sessionId: 'S1' } },
};

const clientCodesStep = {
  to: 'POST https://greek.test/getMappedRetailers',
  body: {
    request: { data: { gscid: 'U1' }, svcGroup: 'json', svcVersion: '1.0.0', svcName: 'getMappedRetailers' },
  },
  reply: {
    response: {
      data: { mappedretailersdata: [{ cGreekUserOrInvestorId: 'C1' }, { cGreekUserOrInvestorId: 'C2' }] },
    },
  },
};

/** A dealer's call, with its body and its reply in base64. */
const dealers = ({ to, body, reply }: { to: string; body: object; reply: object }) => ({
  to,
  headers: plainText,
  body: { base64: body },
  reply: btoa(JSON.stringify(reply)),
});

const token_Data = {
  interactive_url: 'https://token.greek.test',
  interactive_token: 'session',
  extra_data: { sessionId: 'S1', gscid: 'U1', gcid: 'G1', Apollo_Port: 1, Iris_Port: 2, cCategory: 'A' },
};

export const greek: WireData = {
  account: {
    brokerName: 'Greek',
    MarketUrl: 'https://greek.test',
    token: { interactive_token: 'session', extra_data: '{"gcid":"G1","gscid":"U1","sessionId":"S1"}' },
  },
  headers: { authorization: 'session' },
  cases: [
    {
      name: 'a limit order',
      call: 'fetchXtsOrder',
      reqPayload: limitOrder,
      sent: [{ to: 'POST https://greek.test/NewOrderRequest', body: envelope('NewOrderRequest', order) }],
    },
    {
      name: "a dealer's market order at BSE for a client",
      call: 'fetchXtsOrder',
      reqPayload: marketOrder,
      account: { isDealer: 1, isClient: 1, client_code: 'C1' },
      sent: [
        {
          to: 'POST https://greek.test/NewOrderRequest',
          headers: plainText,
          body: {
            base64: envelope('NewOrderRequest', {
              ...order,
              token: '86001',
              segment: '5',
              side: '2',
              price: '0',
              exchange: 'BSE',
              tradeSymbol: 'SENSEX',
              order_type: '2',
              qty: '40',
              iprocli: '1',
              AccountNumber: 'C1',
              tag: 'PV',
            }),
          },
          reply: btoa('{"placed":true}'),
        },
      ],
      answer: { data: { placed: true } },
    },
    stopOrderIsRefused,
    {
      name: 'an order whose lot size is unknown is not sent',
      call: 'fetchXtsOrder',
      reqPayload: { ...limitOrder, lotSize: 0 },
      sent: [],
      failure: { statusCode: 400 },
    },
    {
      name: 'a change',
      call: 'fetchXtsModifyOrder',
      reqPayload: { ...change, lotSize: 20 },
      sent: [
        {
          to: 'POST https://greek.test/SmallModifyOrderRequest',
          body: envelope('ModifyOrderRequest', {
            trigger_price: '0',
            gcid: 'G1',
            validity: '0',
            price: 99.05,
            disclosed_qty: '0',
            order_type: '1',
            qty: 40,
            lot: 2,
            gorderid: '1100000012345678901',
            amo: '0',
            gtdExpiry: 0,
          }),
        },
      ],
    },
    {
      name: 'a cancelled order',
      call: 'fetchXtsCancelOrder',
      reqPayload: 42,
      sent: [{ to: 'DELETE https://greek.test/Order/42', body: {} }],
    },
    {
      name: 'net positions',
      call: 'fetchXtsPositions',
      reqPayload: { isNetWise: true },
      sent: [{ to: 'GET https://greek.test/getStrategyNameWiseNetPositionDetail?gscid=U1&type=expiry' }],
    },
    {
      name: "a dealer's positions of the day, with a reply that cannot be read",
      call: 'fetchXtsPositions',
      account: { isDealer: 1 },
      sent: [
        {
          to: `GET https://greek.test/getStrategyNameWiseNetPositionDetail?${btoa('gscid=U1')}`,
          reply: 'no base64!',
        },
      ],
      answer: { data: 'no base64!' },
    },
    {
      name: 'the order book',
      call: 'fetchXtsOrderBook',
      sent: [
        {
          to: 'GET https://greek.test/getOrderBookDetailWithLegV2?exchangeType=ALL&ClientCode=G1&Order_Status=ALL&Ordertype=ALL&gscid=U1',
        },
      ],
    },
    {
      name: 'the trade book',
      call: 'fetchXtsTradeBook',
      sent: [
        {
          to: 'GET https://greek.test/getOrderBookDetailWithLegV2?exchangeType=ALL&ClientCode=G1&Order_Status=Traded&Ordertype=Traded&gscid=U1',
        },
      ],
    },
    {
      name: 'the funds',
      call: 'fetchXtsBalance',
      sent: [{ to: 'POST https://greek.test/MarginDetailRequest', body: funds }],
    },
    {
      name: 'the login',
      call: 'fetchInteractiveLogin',
      account: login,
      sent: [tokenStep, clientStep, flagsStep, sessionStep],
      answer: { token_Data },
    },
    {
      name: "a dealer's login for clients",
      call: 'fetchInteractiveLogin',
      account: { ...login, isDealer: 1, isClient: 1 },
      sent: [
        tokenStep,
        dealers(clientStep),
        dealers(flagsStep),
        dealers(sessionStep),
        { ...clientCodesStep, headers: { ...defaultHeaders, authorization: 'session' } },
      ],
      answer: { token_Data, user_session: { result: { clientCodes: ['C1', 'C2'] } } },
    },
    {
      name: 'a refused login',
      call: 'fetchInteractiveLogin',
      account: login,
      sent: [{ ...tokenStep, reply: { message: 'Unknown user', response: { error: 'Unknown user' } } }],
      answer: { isError: true, message: 'Unknown user' },
    },
    {
      name: 'a login without a session id opens no session',
      call: 'fetchInteractiveLogin',
      account: login,
      sent: [tokenStep, clientStep, flagsStep, { ...sessionStep, reply: { response: {} } }],
      answer: { token_Data: {} },
    },
  ],
};
