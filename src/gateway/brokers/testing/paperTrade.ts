import { change, limitOrder, marketOrder, stopOrderIsRefused, type WireData } from './wire';

const order = {
  instrument_token: '45001',
  exchange: 'NSEFO',
  transaction_type: 'BUY',
  quantity: '130',
  validity: 'DAY',
  order_type: 'LIMIT',
  price: '101.5',
  average_price: '101.5',
  pending_quantity: 0,
  order_timestamp: '2026-08-10T04:30:00.000Z',
  product: 'NRML',
  tag: 'PV 24500 R1',
  tradingsymbol: 'NIFTY 11AUG2026 CE 24500',
  status: 'New',
};

export const paperTrade: WireData = {
  account: { brokerName: 'PaperTrade', id: -1, token: { access_token: 'user', interactive_token: '' } },
  headers: { authorization: 'Bearer user' },
  cases: [
    {
      name: 'a limit order without a price yet',
      call: 'fetchXtsOrder',
      reqPayload: { ...limitOrder, limitPrice: 0 },
      sent: [
        {
          to: 'POST https://service.test/pavona/orders/create',
          body: { ...order, price: '0', average_price: '0' },
        },
      ],
    },
    {
      name: 'a market order that replaces another',
      call: 'fetchXtsOrder',
      reqPayload: { ...marketOrder, order_id: 7 },
      sent: [
        {
          to: 'POST https://service.test/pavona/orders/create',
          body: {
            ...order,
            instrument_token: '86001',
            exchange: 'BSEFO',
            transaction_type: 'SELL',
            quantity: '40',
            order_type: 'MARKET',
            price: '0',
            average_price: '0',
            tag: 'PV',
            tradingsymbol: 'SENSEX 13AUG2026 PE 81000',
            status: 'Execute',
            order_id: 7,
          },
        },
      ],
    },
    stopOrderIsRefused,
    {
      name: 'a change is not sent',
      call: 'fetchXtsModifyOrder',
      reqPayload: change,
      sent: [],
      failure: { message: 'Unsupported broker: PaperTrade' },
    },
    {
      name: 'a cancelled order',
      call: 'fetchXtsCancelOrder',
      reqPayload: '7',
      sent: [
        {
          to: 'POST https://service.test/pavona/orders/create',
          body: { order_id: '7', status: 'Cancelled' },
        },
      ],
    },
    {
      name: 'a list of cancelled orders',
      call: 'fetchXtsCancelAllOrder',
      reqPayload: null,
      order_ids: ['7'],
      sent: [
        { to: 'POST https://service.test/pavona/orders/create', body: { order_id: 7, status: 'Cancelled' } },
      ],
    },
    {
      name: 'an empty list of cancelled orders',
      call: 'fetchXtsCancelAllOrder',
      reqPayload: null,
      order_ids: [],
      sent: [],
      answer: { data: [] },
    },
    {
      name: 'the order book',
      call: 'fetchXtsOrderBook',
      sent: [{ to: 'GET https://service.test/pavona/orders/get' }],
    },
  ],
};
