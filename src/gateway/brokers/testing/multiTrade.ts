import { change, defaultHeaders, limitOrder, marketOrder, stopOrderIsRefused, type WireData } from './wire';

const order = {
  tradingsecurity: '45001',
  exchange: 'NSEFO',
  transaction_type: 'BUY',
  quantity: '130',
  validity: 'DAY',
  order_type: 'LIMIT',
  price: '101.5',
  product: 'CNC',
  tag: 'PV 24500 R1',
  status: 'Executed',
  userid: '*****',
};

const loginHeaders = {
  ...defaultHeaders,
  'Content-Type': 'application/x-www-form-urlencoded',
  'Api-Version': '3',
};

export const multiTrade: WireData = {
  account: {
    brokerName: 'multitrade',
    token: { interactive_url: 'https://multi.test', interactive_token: 'key:session' },
  },
  headers: {
    'Content-Type': 'application/x-www-form-urlencoded',
    authorization: 'key:session',
    'Api-Version': '3',
  },
  cases: [
    {
      name: 'a limit order',
      call: 'fetchXtsOrder',
      reqPayload: limitOrder,
      sent: [{ to: 'POST https://multi.test/orders/regular', body: order }],
    },
    {
      name: 'a market order at BSE',
      call: 'fetchXtsOrder',
      reqPayload: marketOrder,
      sent: [
        {
          to: 'POST https://multi.test/orders/regular',
          body: {
            ...order,
            tradingsecurity: '86001',
            exchange: 'BSEFO',
            transaction_type: 'SELL',
            quantity: '40',
            order_type: 'MARKET',
            price: '0',
            tag: 'PV',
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
          to: 'PUT https://multi.test/orders/regular/1100000012345678901',
          body: { order_type: 'LIMIT', quantity: '40', price: '99.05', validity: 'DAY', trigger_price: '0' },
        },
      ],
    },
    {
      name: 'a list of orders cancelled one by one',
      call: 'fetchXtsCancelAllOrder',
      reqPayload: null,
      order_ids: ['7', '8'],
      sent: [
        { to: 'DELETE https://multi.test/orders/regular/7', body: {}, reply: 'seven' },
        { to: 'DELETE https://multi.test/orders/regular/8', body: {}, reply: 'eight' },
      ],
      answer: { data: ['seven', 'eight'] },
    },
    { name: 'positions', call: 'fetchXtsPositions', sent: [{ to: 'GET https://multi.test/netposition' }] },
    { name: 'the order book', call: 'fetchXtsOrderBook', sent: [{ to: 'GET https://multi.test/orders' }] },
    { name: 'the trade book', call: 'fetchXtsTradeBook', sent: [{ to: 'GET https://multi.test/trades' }] },
    { name: 'the funds', call: 'fetchXtsBalance', sent: [{ to: 'GET https://multi.test/user/margins' }] },
    {
      name: 'the login',
      call: 'fetchInteractiveLogin',
      account: {
        brokerServer: 'Multitrade-JainamC',
        InteractiveUrl: 'https://multi.test',
        InteractiveApiKey: 'key',
        InteractiveSecretKey: 'a secret',
      },
      sent: [
        {
          to: 'POST https://multi.test/connect/login',
          headers: loginHeaders,
          body: { api_key: 'key', api_secrets: 'a secret' },
          reply: { status: 'successful', data: { request_token: 'session' } },
        },
      ],
      answer: { token_Data: { interactive_url: 'https://multi.test', interactive_token: 'key:session' } },
    },
    {
      name: 'a refused login',
      call: 'fetchInteractiveLogin',
      account: { brokerServer: 'Multitrade-JainamC', InteractiveUrl: 'https://multi.test' },
      sent: [
        {
          to: 'POST https://multi.test/connect/login',
          headers: loginHeaders,
          body: {},
          reply: { status: 'unsuccessful', data: { error_text: 'Unknown key' } },
        },
      ],
      answer: { isError: true, message: 'Unknown key' },
    },
  ],
};
