import { change, defaultHeaders, limitOrder, marketOrder, stopOrderIsRefused, type WireData } from './wire';

const order = {
  tradingsymbol: 'NIFTY2681124500CE',
  exchange: 'NFO',
  transaction_type: 'BUY',
  order_type: 'LIMIT',
  quantity: '130',
  product: 'NRML',
  validity: 'DAY',
  price: '101.5',
  tag: 'PV 24500 R1',
};

export const zerodha: WireData = {
  account: { brokerName: 'Zerodha', token: { interactive_token: 'token key:session' } },
  headers: {
    'Content-Type': 'application/x-www-form-urlencoded',
    authorization: 'token key:session',
    'X-Kite-Version': '3',
  },
  cases: [
    {
      name: 'a limit order',
      call: 'fetchXtsOrder',
      reqPayload: { ...limitOrder, tradingSymbol: 'NIFTY2681124500CE' },
      sent: [{ to: 'POST https://zerodha.test/orders/regular', body: order }],
    },
    {
      name: 'a market order at BSE',
      call: 'fetchXtsOrder',
      reqPayload: { ...marketOrder, tradingSymbol: 'SENSEX2681381000PE' },
      sent: [
        {
          to: 'POST https://zerodha.test/orders/regular',
          body: {
            ...order,
            tradingsymbol: 'SENSEX2681381000PE',
            exchange: 'BFO',
            transaction_type: 'SELL',
            order_type: 'MARKET',
            quantity: '40',
            price: '0',
            tag: 'PV',
            market_protection: '-1',
          },
        },
      ],
    },
    stopOrderIsRefused,
    {
      name: 'a change',
      call: 'fetchXtsModifyOrder',
      reqPayload: change,
      sent: [
        {
          to: 'PUT https://zerodha.test/orders/regular/1100000012345678901',
          body: { order_type: 'LIMIT', quantity: '40', validity: 'DAY', price: '99.05' },
        },
      ],
    },
    {
      name: 'a change to a market order',
      call: 'fetchXtsModifyOrder',
      reqPayload: { ...change, modifiedOrderType: 'MARKET', modifiedLimitPrice: 0 },
      sent: [
        {
          to: 'PUT https://zerodha.test/orders/regular/1100000012345678901',
          body: {
            order_type: 'MARKET',
            quantity: '40',
            validity: 'DAY',
            price: '0',
            market_protection: '-1',
          },
        },
      ],
    },
    {
      name: 'a cancelled order',
      call: 'fetchXtsCancelOrder',
      reqPayload: '42',
      sent: [{ to: 'DELETE https://zerodha.test/orders/regular/42', body: {} }],
    },
    {
      name: 'positions',
      call: 'fetchXtsPositions',
      sent: [{ to: 'GET https://zerodha.test/portfolio/positions' }],
    },
    { name: 'the order book', call: 'fetchXtsOrderBook', sent: [{ to: 'GET https://zerodha.test/orders' }] },
    { name: 'the trade book', call: 'fetchXtsTradeBook', sent: [{ to: 'GET https://zerodha.test/trades' }] },
    { name: 'the funds', call: 'fetchXtsBalance', sent: [{ to: 'GET https://zerodha.test/user/margins' }] },
    {
      name: 'the login',
      call: 'fetchInteractiveLogin',
      account: {
        brokerServer: 'Zerodha',
        InteractiveApiKey: 'key',
        checksum: 'sum',
        request_token: 'request',
      },
      sent: [
        {
          to: 'POST https://zerodha.test/session/token',
          headers: {
            ...defaultHeaders,
            'Content-Type': 'application/x-www-form-urlencoded',
            authorization: 'key',
            'X-Kite-Version': '3',
          },
          body: { api_key: 'key', checksum: 'sum', request_token: 'request' },
          reply: { status: 'success', data: { access_token: 'session', public_token: 'prices' } },
        },
      ],
      answer: { token_Data: { interactive_token: 'token key:session', market_token: 'prices' } },
    },
  ],
};
