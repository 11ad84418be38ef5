import { change, limitOrder, marketOrder, stopOrderIsRefused, type WireData } from './wire';

const order = {
  variety: 'NORMAL',
  tradingsymbol: 'NIFTY11AUG2624500CE',
  symboltoken: '45001',
  transactiontype: 'BUY',
  exchange: 'NFO',
  ordertype: 'LIMIT',
  producttype: 'CARRYFORWARD',
  duration: 'DAY',
  price: '101.5',
  quantity: '130',
  ordertag: 'PV 24500 R1',
};

const loginHeaders = {
  'Content-Type': 'application/json',
  'X-UserType': 'USER',
  'X-SourceID': 'WEB',
  'X-PrivateKey': 'key',
  'X-ClientLocalIP': '127.0.0.1',
  'X-ClientPublicIP': '203.0.113.7',
  'X-MACAddress': '00:00:00:00:00:00',
};

const askAddress = { to: 'GET https://ip.test/?format=text', headers: {}, reply: '203.0.113.7' };

const login = {
  brokerServer: 'AngleOne',
  InteractiveApiKey: 'key',
  interactiveUserId: 'C1',
  password: '4321',
  totp: '123456',
};

const passwordStep = {
  to: 'POST https://login.angel.test/rest/auth/angelbroking/user/v1/loginByPassword',
  headers: loginHeaders,
  body: { clientcode: 'C1', password: '4321', totp: '123456' },
};

const opened = { status: true, data: { jwtToken: 'session', refreshToken: 'refresh', feedToken: 'prices' } };

export const angelOne: WireData = {
  account: {
    brokerName: 'AngleOne',
    InteractiveApiKey: 'key',
    token: { interactive_token: 'session', sid: 'refresh' },
  },
  headers: {
    authorization: 'Bearer session',
    'X-UserType': 'USER',
    'X-SourceID': 'WEB',
    'X-PrivateKey': 'key',
    'X-ClientLocalIP': '192.168.0.10',
    'X-ClientPublicIP': '192.168.0.10',
    'X-MACAddress': '02:00:00:00:00:00',
  },
  cases: [
    {
      name: 'a limit order',
      call: 'fetchXtsOrder',
      reqPayload: { ...limitOrder, tradingSymbol: 'NIFTY11AUG2624500CE' },
      sent: [{ to: 'POST https://angel.test/secure/order/v1/placeOrder', body: order }],
    },
    {
      name: 'a market order at BSE, refused in a good reply',
      call: 'fetchXtsOrder',
      reqPayload: { ...marketOrder, tradingSymbol: 'SENSEX2681381000PE' },
      sent: [
        {
          to: 'POST https://angel.test/secure/order/v1/placeOrder',
          body: {
            ...order,
            tradingsymbol: 'SENSEX2681381000PE',
            symboltoken: '86001',
            transactiontype: 'SELL',
            exchange: 'BFO',
            ordertype: 'MARKET',
            price: '0',
            quantity: '40',
            ordertag: 'PV',
          },
          reply: { success: false },
        },
      ],
      failure: {
        url: 'https://angel.test/secure/order/v1/placeOrder',
        message: 'An error occurred during the API call.',
        statusCode: 400,
        errorData: { success: false },
      },
    },
    stopOrderIsRefused,
    {
      name: 'a change of an order at BSE',
      call: 'fetchXtsModifyOrder',
      reqPayload: { ...change, orderUniqueIdentifier: 'PV PC 81000 R1 ABCDEF' },
      sent: [
        {
          to: 'POST https://angel.test/secure/order/v1/modifyOrder',
          body: {
            variety: 'NORMAL',
            tradingsymbol: 'SENSEX 13AUG2026 PE 81000',
            orderid: '1100000012345678901',
            symboltoken: '86001',
            exchange: 'BFO',
            ordertype: 'LIMIT',
            producttype: 'CARRYFORWARD',
            duration: 'DAY',
            price: '99.05',
            quantity: '40',
            ordertag: 'PV PC 81000 R1 ABCDEF',
          },
        },
      ],
    },
    {
      name: 'a cancelled order',
      call: 'fetchXtsCancelOrder',
      reqPayload: 42,
      sent: [
        {
          to: 'POST https://angel.test/secure/order/v1/cancelOrder',
          body: { orderid: '42', variety: 'NORMAL' },
        },
      ],
    },
    {
      name: 'positions, whatever their reply says',
      call: 'fetchXtsPositions',
      sent: [{ to: 'GET https://angel.test/secure/order/v1/getPosition', reply: { status: false } }],
      answer: { data: { status: false } },
    },
    {
      name: 'an order book that is refused in a good reply',
      call: 'fetchXtsOrderBook',
      sent: [
        {
          to: 'GET https://angel.test/secure/order/v1/getOrderBook',
          reply: { status: false, message: 'Invalid token' },
        },
      ],
      failure: { message: 'Invalid token', statusCode: 400 },
    },
    {
      name: 'the trade book',
      call: 'fetchXtsTradeBook',
      sent: [{ to: 'GET https://angel.test/secure/order/v1/getTradeBook' }],
    },
    {
      name: 'the funds',
      call: 'fetchXtsBalance',
      sent: [{ to: 'GET https://angel.test/secure/user/v1/getRMS' }],
    },
    {
      name: 'the login',
      call: 'fetchInteractiveLogin',
      account: login,
      sent: [askAddress, { ...passwordStep, reply: opened }],
      answer: { token_Data: { interactive_token: 'session', sid: 'refresh', market_token: 'prices' } },
    },
    {
      name: 'a renewed session, without the public address',
      call: 'fetchInteractiveLogin',
      account: { ...login, is_preload: true },
      sent: [
        { ...askAddress, status: 500 },
        {
          to: 'POST https://login.angel.test/rest/auth/angelbroking/jwt/v1/generateTokens',
          headers: { ...loginHeaders, 'X-ClientPublicIP': '127.0.0.1', Authorization: 'Bearer session' },
          body: { refreshToken: 'refresh' },
          reply: opened,
        },
      ],
      answer: { token_Data: { interactive_token: 'session' } },
    },
    ...[
      { reply: { status: false, message: '' }, message: 'Login failed at AngleOne' },
      { reply: { success: false, message: 'Invalid API Key' }, message: 'Invalid API Key' },
      { status: 404, reply: 'no such page', message: 'Interactive Data Resource not found (404)' },
      { status: 403, reply: { message: 'Invalid totp' }, message: 'Invalid totp' },
    ].map(({ message, ...refusal }) => ({
      name: `a login refused with "${message}"`,
      call: 'fetchInteractiveLogin' as const,
      account: login,
      sent: [askAddress, { ...passwordStep, ...refusal }],
      answer: { isError: true, message },
    })),
  ],
};
