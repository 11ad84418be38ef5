import {
  change,
  changeWithoutSideIsRefused,
  limitOrder,
  marketOrder,
  stopOrderIsRefused,
  type WireData,
} from './wire';

const order = {
  am: 'NO',
  dq: '0',
  es: 'nse_fo',
  mp: '0',
  pc: 'NRML',
  pf: 'N',
  pr: '101.5',
  pt: 'L',
  qt: '130',
  rt: 'DAY',
  tp: '0',
  ts: 'NIFTY2681124500CE',
  tt: 'B',
  sc: 'PV 24500 R1',
};

const loginHeaders = {
  accept: '*/*',
  'Content-Type': 'application/json',
  Authorization: 'consumer-token',
  'neo-fin-key': 'neotradeapi',
};

const login = {
  brokerServer: 'Kotak',
  InteractiveSecretKey: 'consumer-token',
  interactiveUserId: 'UCC1',
  marketUserId: '09812345678',
  password: '4321',
  totp_secret: 'JBSWY3DPEHPK3PXP',
};

const codeStep = {
  to: 'POST https://login.kotak.test/login/1.0/tradeApiLogin',
  headers: loginHeaders,
  body: { ucc: 'UCC1', totp: '255707', mobileNumber: '+919812345678' },
};

const pinStep = {
  to: 'POST https://login.kotak.test/login/1.0/tradeApiValidate',
  headers: { ...loginHeaders, sid: 'view-sid', Auth: 'view' },
  body: { mpin: '4321' },
};

export const kotak: WireData = {
  account: {
    brokerName: 'Kotak',
    token: { interactive_url: 'https://kotak.test', interactive_token: 'session', sid: 'sid-1' },
  },
  headers: {
    'Content-Type': 'application/x-www-form-urlencoded',
    authorization: 'session',
    Auth: 'session',
    sid: 'sid-1',
    'neo-fin-key': 'neotradeapi',
  },
  cases: [
    {
      name: 'a limit order',
      call: 'fetchXtsOrder',
      reqPayload: { ...limitOrder, tradingSymbol: 'NIFTY2681124500CE' },
      sent: [{ to: 'POST https://kotak.test/quick/order/rule/ms/place', body: { jData: order } }],
    },
    {
      name: 'a market order at BSE',
      call: 'fetchXtsOrder',
      reqPayload: { ...marketOrder, tradingSymbol: 'SENSEX2681381000PE' },
      sent: [
        {
          to: 'POST https://kotak.test/quick/order/rule/ms/place',
          body: {
            jData: {
              ...order,
              es: 'bse_fo',
              pr: '0',
              pt: 'MKT',
              qt: '40',
              ts: 'SENSEX2681381000PE',
              tt: 'S',
              sc: 'PV',
            },
          },
        },
      ],
    },
    stopOrderIsRefused,
    {
      name: 'a change of an order at BSE, as its symbol tells',
      call: 'fetchXtsModifyOrder',
      reqPayload: {
        ...change,
        exchangeSegment: undefined,
        transactionType: 'S',
        tradingSymbol: 'SENSEX2681381000PE',
      },
      sent: [
        {
          to: 'POST https://kotak.test/quick/order/vr/modify',
          body: {
            jData: {
              tk: '86001',
              mp: '0',
              pc: 'NRML',
              dd: 'NA',
              dq: '0',
              vd: 'DAY',
              ts: 'SENSEX2681381000PE',
              tt: 'S',
              pr: '99.05',
              tp: '0',
              qt: '40',
              no: '1100000012345678901',
              es: 'bse_fo',
              pt: 'L',
              am: 'NO',
            },
          },
        },
      ],
    },
    changeWithoutSideIsRefused,
    {
      name: 'a cancelled order',
      call: 'fetchXtsCancelOrder',
      reqPayload: 42,
      sent: [{ to: 'POST https://kotak.test/quick/order/cancel', body: { jData: { on: '42', am: 'NO' } } }],
    },
    {
      name: 'a list of cancelled orders',
      call: 'fetchXtsCancelAllOrder',
      reqPayload: null,
      order_ids: [42],
      sent: [{ to: 'POST https://kotak.test/quick/order/cancel', body: { jData: { on: 42, am: 'NO' } } }],
    },
    {
      name: 'positions',
      call: 'fetchXtsPositions',
      sent: [{ to: 'GET https://kotak.test/quick/user/positions' }],
    },
    {
      name: 'the order book',
      call: 'fetchXtsOrderBook',
      sent: [{ to: 'GET https://kotak.test/quick/user/orders' }],
    },
    {
      name: 'the trade book',
      call: 'fetchXtsTradeBook',
      sent: [{ to: 'GET https://kotak.test/quick/user/trades' }],
    },
    {
      name: 'the funds',
      call: 'fetchXtsBalance',
      sent: [
        {
          to: 'POST https://kotak.test/quick/user/limits',
          body: { jData: { seg: 'ALL', exch: 'ALL', prod: 'ALL' } },
        },
      ],
    },
    {
      name: 'the login',
      call: 'fetchInteractiveLogin',
      account: login,
      sent: [
        { ...codeStep, reply: { data: { sid: 'view-sid', token: 'view' } } },
        {
          ...pinStep,
          reply: {
            data: { baseUrl: 'https://kotak.test', token: 'session', sid: 'sid-1', hsServerId: 'e21' },
          },
        },
      ],
      answer: {
        token_Data: {
          interactive_url: 'https://kotak.test',
          interactive_token: 'session',
          sid: 'sid-1',
          hsServerId: 'e21',
        },
      },
    },
    {
      name: 'a refused one-time code',
      call: 'fetchInteractiveLogin',
      account: login,
      sent: [{ ...codeStep, status: 401, reply: { message: 'Wrong code' } }],
      answer: { isError: true, message: 'Kotak Login Step Failed: Wrong code' },
    },
    {
      name: 'a refused MPIN',
      call: 'fetchInteractiveLogin',
      account: login,
      sent: [
        { ...codeStep, reply: { data: { sid: 'view-sid', token: 'view' } } },
        {
          ...pinStep,
          status: 424,
          reply: { error: [{ message: 'Invalid MPIN' }] },
        },
      ],
      answer: { isError: true, message: 'Invalid MPIN' },
    },
    {
      name: 'an MPIN that is refused in a good reply',
      call: 'fetchInteractiveLogin',
      account: login,
      sent: [
        { ...codeStep, reply: { data: { sid: 'view-sid', token: 'view' } } },
        { ...pinStep, reply: { message: 'Locked' } },
      ],
      answer: { isError: true, message: 'Kotak Validation (MPIN) Failed: Locked' },
    },
    {
      name: 'a login without a session',
      call: 'fetchInteractiveLogin',
      account: login,
      sent: [{ ...codeStep, reply: { data: {} } }],
      answer: { isError: true, message: 'Kotak tradeApiLogin failed - No SID/Token received' },
    },
    {
      name: 'a login without a mobile number',
      call: 'fetchInteractiveLogin',
      account: { ...login, marketUserId: '' },
      sent: [],
      answer: { isError: true, message: 'validating OTP error' },
    },
  ],
};
