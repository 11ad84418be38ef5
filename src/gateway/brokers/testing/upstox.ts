import { change, limitOrder, marketOrder, stopOrderIsRefused, type WireData } from './wire';

const order = {
  quantity: 130,
  product: 'D',
  validity: 'DAY',
  price: 101.5,
  tag: 'PV 24500 R1',
  instrument_token: 'NSE_FO|45001',
  order_type: 'LIMIT',
  transaction_type: 'BUY',
  disclosed_quantity: 0,
  trigger_price: 0,
  is_amo: false,
};

export const upstox: WireData = {
  account: { brokerName: 'Upstox', token: { interactive_token: 'session' } },
  headers: { authorization: 'Bearer session' },
  cases: [
    {
      name: 'a limit order',
      call: 'fetchXtsOrder',
      reqPayload: { ...limitOrder, exchangeInstrumentID: 'NSE_FO|45001' },
      sent: [{ to: 'POST https://hft.upstox.test/v2/order/place', body: order }],
    },
    {
      name: 'a limit order without a price goes to the market',
      call: 'fetchXtsOrder',
      reqPayload: { ...marketOrder, orderType: 'LIMIT', exchangeInstrumentID: 'BSE_FO|86001' },
      sent: [
        {
          to: 'POST https://hft.upstox.test/v2/order/place',
          body: {
            ...order,
            quantity: 40,
            price: 0,
            tag: 'PV',
            instrument_token: 'BSE_FO|86001',
            order_type: 'MARKET',
            transaction_type: 'SELL',
          },
        },
      ],
    },
    stopOrderIsRefused,
    {
      name: 'a change of an order with a long id',
      call: 'fetchXtsModifyOrder',
      reqPayload: change,
      sent: [
        {
          to: 'PUT https://hft.upstox.test/v2/order/modify',
          body: {
            quantity: 40,
            validity: 'DAY',
            price: 99.05,
            order_id: '1100000012345678901',
            order_type: 'LIMIT',
            trigger_price: 0,
          },
        },
      ],
    },
    {
      name: 'a cancelled order',
      call: 'fetchXtsCancelOrder',
      reqPayload: 42,
      sent: [{ to: 'DELETE https://hft.upstox.test/v2/order/cancel?order_id=42', body: { order_id: '42' } }],
    },
    {
      name: 'all orders cancelled in one request',
      call: 'fetchXtsCancelAllOrder',
      reqPayload: null,
      order_ids: ['1', '2'],
      sent: [{ to: 'DELETE https://upstox.test/v2/order/multi/cancel', body: {} }],
    },
    {
      name: 'positions',
      call: 'fetchXtsPositions',
      sent: [{ to: 'GET https://upstox.test/v2/portfolio/short-term-positions' }],
    },
    {
      name: 'the order book',
      call: 'fetchXtsOrderBook',
      sent: [{ to: 'GET https://upstox.test/v2/order/retrieve-all' }],
    },
    {
      name: 'the trade book',
      call: 'fetchXtsTradeBook',
      sent: [{ to: 'GET https://upstox.test/v2/order/trades/get-trades-for-day' }],
    },
    {
      name: 'the funds',
      call: 'fetchXtsBalance',
      sent: [{ to: 'GET https://upstox.test/v2/user/get-funds-and-margin' }],
    },
    {
      name: 'there is no login',
      call: 'fetchInteractiveLogin',
      account: { brokerServer: 'Upstox' },
      sent: [],
      answer: { isError: true, message: 'Handler for Upstox not found.' },
    },
  ],
};
