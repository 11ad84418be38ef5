import { change, defaultHeaders, limitOrder, stopOrder, type WireData } from './wire';

const session = { appKey: 'trade-key', secretKey: 'trade-secret', source: 'WebAPI' };
const login = {
  brokerServer: 'XTS-Ajmera',
  role: 'primary',
  InteractiveUrl: 'https://ajmera.test:3000/hostlookup',
  InteractiveApiKey: 'trade-key',
  InteractiveSecretKey: 'trade-secret',
  MarketUrl: 'https://ajmera.test/apibinarymarketdata',
  MarketApiKey: 'price-key',
  MarketSecretKey: 'price-secret',
  marketUserId: 'U1',
  password: 'word',
};

const lookup = (address: string, version: string) => ({
  to: `POST ${address}`,
  headers: defaultHeaders,
  body: { AccessPassword: 'lookup-password', version },
  reply: {},
});

const marketLogin = {
  to: 'POST https://ajmera.test/apibinarymarketdata/auth/login',
  headers: defaultHeaders,
  body: { appKey: 'price-key', secretKey: 'price-secret', source: 'WebAPI' },
};

const opened = {
  to: 'POST https://xts.test/interactive/user/session',
  headers: defaultHeaders,
  body: session,
  reply: { type: 'success', result: { token: 'orders' } },
};

export const xts: WireData = {
  account: {
    brokerName: 'xts',
    client_code: 'C1',
    token: { interactive_url: 'https://xts.test/interactive', interactive_token: 'session', sid: 'earned' },
  },
  headers: { authorization: 'session' },
  cases: [
    {
      name: 'a limit order',
      call: 'fetchXtsOrder',
      reqPayload: limitOrder,
      sent: [
        {
          to: 'POST https://xts.test/interactive/orders',
          body: {
            exchangeSegment: 'NSEFO',
            exchangeInstrumentID: 45001,
            orderSide: 'BUY',
            orderQuantity: 130,
            orderType: 'LIMIT',
            limitPrice: 101.5,
            stopPrice: 0,
            productType: 'NRML',
            timeInForce: 'DAY',
            disclosedQuantity: 0,
            clientID: '*****',
            orderUniqueIdentifier: 'PV 24500 R1',
            apiOrderSource: 'Pavona',
          },
        },
      ],
    },
    {
      name: 'an order of an account without a session is not sent',
      call: 'fetchXtsOrder',
      reqPayload: limitOrder,
      account: { token: null },
      sent: [],
      failure: { statusCode: 400, message: 'The account is not logged in at its broker.' },
    },
    {
      name: 'a stop-loss order',
      call: 'fetchXtsOrder',
      reqPayload: stopOrder,
      sent: [
        {
          to: 'POST https://xts.test/interactive/orders',
          body: {
            ...limitOrder,
            tradingSymbol: undefined,
            lotSize: undefined,
            orderType: 'StopLimit',
            stopPrice: 101.5,
            orderUniqueIdentifier: 'PV 24500 R1',
            apiOrderSource: 'Pavona',
          },
        },
      ],
    },
    {
      name: 'a change without id and tag',
      call: 'fetchXtsModifyOrder',
      reqPayload: { ...change, appOrderID: undefined, orderUniqueIdentifier: '' },
      sent: [
        {
          to: 'PUT https://xts.test/interactive/orders?appOrderID=0',
          body: {
            ...change,
            appOrderID: '0',
            orderUniqueIdentifier: 'Manual',
            instrument_token: undefined,
            transactionType: undefined,
          },
        },
      ],
    },
    {
      name: 'a change for a client',
      call: 'fetchXtsModifyOrder',
      reqPayload: change,
      account: { isInvestorClient: 0 },
      sent: [
        {
          to: 'PUT https://xts.test/interactive/orders?appOrderID=1100000012345678901',
          body: { ...change, instrument_token: undefined, transactionType: undefined, clientID: 'C1' },
        },
      ],
    },
    {
      name: 'a cancelled order',
      call: 'fetchXtsCancelOrder',
      reqPayload: 42,
      account: { isInvestorClient: 1 },
      sent: [{ to: 'DELETE https://xts.test/interactive/orders?appOrderID=42', body: {} }],
    },
    {
      name: 'a cancelled order of a client',
      call: 'fetchXtsCancelOrder',
      reqPayload: 42,
      account: { isInvestorClient: 0 },
      sent: [{ to: 'DELETE https://xts.test/interactive/orders?appOrderID=42&clientID=C1', body: {} }],
    },
    {
      name: 'all orders of a client cancelled in one request',
      call: 'fetchXtsCancelAllOrder',
      reqPayload: { exchangeSegment: 'NSEFO', exchangeInstrumentID: 0 },
      order_ids: [1, 2],
      account: { isInvestorClient: 0 },
      sent: [
        {
          to: 'POST https://xts.test/interactive/orders/cancelall',
          body: { exchangeSegment: 'NSEFO', exchangeInstrumentID: 0, clientID: 'C1' },
        },
      ],
    },
    ...[
      { who: 'an investor', account: {}, positions: 'positions?dayOrNet=NetWise&clientID=C1' },
      {
        who: 'a dealer',
        account: { isDealer: 1 },
        positions: 'dealerpositions?dayOrNet=NetWise&clientID=C1',
      },
      {
        who: "a dealer's client",
        account: { isDealer: 1, isDealerClient: 1 },
        positions: 'dealerpositions?dayOrNet=NetWise',
      },
    ].map(({ who, account, positions }) => ({
      name: `positions of ${who}`,
      call: 'fetchXtsPositions' as const,
      reqPayload: { clientId: 'C1', isNetWise: 1 },
      account,
      sent: [{ to: `GET https://xts.test/interactive/portfolio/${positions}` }],
    })),
    {
      name: 'positions of the day',
      call: 'fetchXtsPositions',
      reqPayload: { clientId: 'C1', isNetWise: '0' },
      sent: [{ to: 'GET https://xts.test/interactive/portfolio/positions?dayOrNet=DayWise&clientID=C1' }],
    },
    {
      name: 'the order book',
      call: 'fetchXtsOrderBook',
      reqPayload: {},
      sent: [{ to: 'GET https://xts.test/interactive/orders?clientID=' }],
    },
    {
      name: "a dealer's order book",
      call: 'fetchXtsOrderBook',
      reqPayload: { clientId: 'C1' },
      account: { isDealer: 1 },
      sent: [{ to: 'GET https://xts.test/interactive/orders/dealerorderbook' }],
    },
    ...[
      { who: 'an investor', account: {}, trades: 'trades?clientID=C1' },
      { who: 'a dealer', account: { isDealer: 1 }, trades: 'dealertradebook?clientID=C1' },
      { who: "a dealer's client", account: { isDealerClient: 1 }, trades: 'dealertradebook' },
    ].map(({ who, account, trades }) => ({
      name: `the trade book of ${who}`,
      call: 'fetchXtsTradeBook' as const,
      reqPayload: { clientId: 'C1' },
      account,
      sent: [{ to: `GET https://xts.test/interactive/orders/${trades}` }],
    })),
    {
      name: 'the funds',
      call: 'fetchXtsBalance',
      reqPayload: { userId: 'U1' },
      sent: [{ to: 'GET https://xts.test/interactive/user/balance?clientID=U1' }],
    },
    {
      name: 'the login of a primary account',
      call: 'fetchInteractiveLogin',
      account: login,
      sent: [
        {
          ...marketLogin,
          reply: { type: 'success', result: { token: 'prices' } },
        },
        {
          ...lookup('https://ajmera.test:3000/hostlookup', 'interactive_1.0.2'),
          reply: { result: { uniqueKey: 'key', connectionString: 'https://trade.test/interactive' } },
        },
        {
          to: 'POST https://trade.test/interactive/user/session',
          headers: defaultHeaders,
          body: { ...session, uniqueKey: 'key' },
          reply: { type: 'success', result: { token: 'orders' } },
        },
      ],
      answer: {
        token_Data: {
          market_token: 'prices',
          interactive_url: 'https://trade.test/interactive',
          interactive_token: 'orders',
        },
      },
    },
    ...['<html>', { type: 'error', description: 'Not Found' }].map((reply) => ({
      name: `a login whose lookup was too busy and then says ${JSON.stringify(reply)}, which is no refusal`,
      call: 'fetchInteractiveLogin' as const,
      account: { ...login, role: 'secondary' },
      sent: [
        { ...lookup('https://ajmera.test:3000/hostlookup', 'interactive_1.0.2'), status: 503 },
        { ...opened, to: 'POST https://ajmera.test:3000/hostlookup/user/session', status: 404, reply },
      ],
      answer: { isError: true, isUnanswered: true },
    })),
    {
      name: 'a login with wrong keys at a trading address that answers no lookup',
      call: 'fetchInteractiveLogin',
      account: { ...login, role: 'secondary' },
      sent: [
        { ...lookup('https://ajmera.test:3000/hostlookup', 'interactive_1.0.2'), status: 503 },
        {
          ...opened,
          to: 'POST https://ajmera.test:3000/hostlookup/user/session',
          status: 401,
          reply: { type: 'error', description: 'Invalid appKey' },
        },
      ],
      answer: { isError: true, message: 'Invalid appKey', isUnanswered: false },
    },
    ...[{ status: 500 }, { reply: '<html>' }].map((failure) => ({
      name: `a login without prices after ${JSON.stringify(failure)}`,
      call: 'fetchInteractiveLogin' as const,
      account: { ...login, InteractiveUrl: 'https://xts.test/interactive' },
      sent: [
        { ...marketLogin, ...failure },
        lookup('https://xts.test/interactive', 'interactive_1.0.1'),
        opened,
      ],
      answer: { token_Data: { interactive_token: 'orders' } },
    })),
    ...['<html>', ''].map((reply) => ({
      name: `a login answered with "${reply}"`,
      call: 'fetchInteractiveLogin' as const,
      account: { ...login, role: 'secondary', InteractiveUrl: 'https://xts.test/interactive' },
      sent: [lookup('https://xts.test/interactive', 'interactive_1.0.1'), { ...opened, reply }],
      answer: { isError: true, message: 'An error occurred' },
    })),
    {
      name: 'the login of another account, whose address is that of its orders',
      call: 'fetchInteractiveLogin',
      account: { ...login, role: 'secondary', InteractiveUrl: 'https://xts.test/interactive' },
      sent: [
        {
          ...lookup('https://xts.test/interactive', 'interactive_1.0.1'),
          status: 404,
        },
        opened,
      ],
      answer: {
        token_Data: { interactive_url: 'https://xts.test/interactive', interactive_token: 'orders' },
      },
    },
    ...[
      {
        name: 'a login with a typed one-time code, of a disabled account',
        account: { brokerServer: 'XTS-NirmalBang', copyTradeStatus: 0, totp: '123456' },
        pin: '123456',
      },
      {
        name: "a login with the code that the account's secret makes",
        account: { brokerServer: 'XTS-OtherTOTP', totp_secret: 'JBSWY3DPEHPK3PXP' },
        pin: '255707',
      },
      {
        name: 'a login with an access token needs no code',
        account: {
          brokerServer: 'XTS-OtherTOTP',
          totp_secret: 'JBSWY3DPEHPK3PXP',
          accessToken: 'earned',
        },
      },
    ].map(({ name, account, pin }) => ({
      name,
      call: 'fetchInteractiveLogin' as const,
      account: { ...login, role: 'secondary', InteractiveUrl: 'https://xts.test/interactive', ...account },
      sent: [
        lookup('https://xts.test/interactive', 'interactive_1.0.1'),
        ...(pin
          ? [
              {
                to: 'POST https://xts.test/interactive/auth/verifytotp',
                headers: defaultHeaders,
                body: { source: 'TWSAPI', userID: 'U1', appKey: 'trade-key', password: 'word', pin },
                reply: { type: 'success', result: { accessToken: 'earned' } },
              },
            ]
          : []),
        { ...opened, body: { ...session, accessToken: 'earned' } },
      ],
      answer: { token_Data: { interactive_token: 'orders', sid: 'earned' } },
    })),
    {
      name: 'a disabled account does not log in',
      call: 'fetchInteractiveLogin',
      account: { ...login, copyTradeStatus: 0 },
      sent: [],
      answer: { user_session: {}, token_Data: {}, market_data: {} },
    },
    {
      name: 'a refused login',
      call: 'fetchInteractiveLogin',
      account: { ...login, role: 'secondary', InteractiveUrl: 'https://xts.test/interactive' },
      sent: [
        lookup('https://xts.test/interactive', 'interactive_1.0.1'),
        { ...opened, status: 400, reply: { type: 'error', description: 'Invalid app key' } },
      ],
      answer: { isError: true, message: 'Invalid app key' },
    },
    {
      name: 'a session without an account',
      call: 'authenticateInteractiveXts',
      reqPayload: {
        url: 'https://ajmera.test:3000/hostlookup',
        appKey: 'trade-key',
        secretKey: 'trade-secret',
      },
      sent: [
        {
          ...lookup('https://ajmera.test:3000/hostlookup', 'interactive_1.0.1'),
          reply: { result: { uniqueKey: 'key', connectionString: 'https://xts.test/interactive' } },
        },
        { ...opened, body: { ...session, uniqueKey: 'key' } },
      ],
      answer: { connectionString: 'https://xts.test/interactive', data: { type: 'success' } },
    },
  ],
};
