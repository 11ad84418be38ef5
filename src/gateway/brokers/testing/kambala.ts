import {
  change,
  changeWithoutSideIsRefused,
  limitOrder,
  marketOrder,
  stopOrderIsRefused,
  type WireData,
} from './wire';

const order = {
  uid: 'U1',
  actid: 'C1',
  exch: 'NFO',
  tsym: 'NIFTY11AUG26C24500',
  qty: '130',
  prc: '101.5',
  prd: 'M',
  trantype: 'B',
  prctyp: 'LMT',
  ret: 'DAY',
  ordersource: 'WEB',
  remarks: 'PV 24500 R1',
};

const loginHeaders = { 'Content-Type': 'application/x-www-form-urlencoded', Accept: 'application/json' };
const payload = { code: 'c0de', checksum: 'sum' };

export const kambala: WireData = {
  account: {
    brokerName: 'Kambala',
    marketUserId: 'U1',
    client_code: 'C1',
    InteractiveUrl: 'https://kambala.test/api',
    token: { interactive_url: 'https://kambala.test/api', interactive_token: 's3ss10n' },
  },
  headers: { 'Content-Type': 'text/plain', authorization: 'Bearer s3ss10n' },
  cases: [
    {
      name: 'a limit order',
      call: 'fetchXtsOrder',
      reqPayload: { ...limitOrder, tradingSymbol: 'NIFTY11AUG26C24500' },
      sent: [{ to: 'POST https://kambala.test/api/PlaceOrder', body: { 'jData=': order } }],
    },
    {
      name: 'a market order at BSE, refused in a good reply',
      call: 'fetchXtsOrder',
      reqPayload: { ...marketOrder, tradingSymbol: 'SENSEX26AUG81000PE', timeInForce: '' },
      account: { client_code: '' },
      sent: [
        {
          to: 'POST https://kambala.test/api/PlaceOrder',
          body: {
            'jData=': {
              ...order,
              actid: 'U1',
              exch: 'BFO',
              tsym: 'SENSEX26AUG81000PE',
              qty: '40',
              prc: '0',
              trantype: 'S',
              prctyp: 'MKT',
              remarks: 'PV',
            },
          },
          reply: { stat: 'Not_Ok', emsg: 'Market closed' },
        },
      ],
      failure: {
        message: 'Market closed',
        statusCode: 400,
        errorData: { stat: 'Not_Ok', emsg: 'Market closed' },
      },
    },
    stopOrderIsRefused,
    {
      name: 'a change of a carried order at BSE',
      call: 'fetchXtsModifyOrder',
      reqPayload: { ...change, exchangeSegment: 'BFO', modifiedProductType: 'M', transactionType: 'S' },
      sent: [
        {
          to: 'POST https://kambala.test/api/ModifyOrder',
          body: {
            'jData=': {
              uid: 'U1',
              actid: 'U1',
              exch: 'BFO',
              tsym: 'SENSEX 13AUG2026 PE 81000',
              qty: '40',
              prc: '99.05',
              prd: 'M',
              trantype: 'S',
              prctyp: 'LMT',
              ret: 'DAY',
              norenordno: '1100000012345678901',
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
      sent: [
        {
          to: 'POST https://kambala.test/api/CancelOrder',
          body: { 'jData=': { uid: 'U1', norenordno: '42' } },
        },
      ],
    },
    {
      name: "positions, at the broker's own address",
      call: 'fetchXtsPositions',
      account: { InteractiveUrl: '' },
      sent: [
        {
          to: 'POST https://default.kambala.test/NorenWClientAPI/PositionBook',
          body: { 'jData=': { uid: 'U1', actid: 'U1' } },
          reply: { stat: 'Not_Ok', emsg: 'Error Occurred : 5 "No Data"' },
        },
      ],
    },
    {
      name: 'positions of an expired session',
      call: 'fetchXtsPositions',
      sent: [
        {
          to: 'POST https://kambala.test/api/PositionBook',
          body: { 'jData=': { uid: 'U1', actid: 'U1' } },
          reply: { stat: 'Not_Ok', emsg: 'Session Expired' },
        },
      ],
      failure: { message: 'Session Expired', statusCode: 400 },
    },
    {
      name: 'the order book',
      call: 'fetchXtsOrderBook',
      sent: [{ to: 'POST https://kambala.test/api/OrderBook', body: { 'jData=': { uid: 'U1' } } }],
    },
    {
      name: 'the trade book',
      call: 'fetchXtsTradeBook',
      sent: [
        { to: 'POST https://kambala.test/api/TradeBook', body: { 'jData=': { uid: 'U1', actid: 'U1' } } },
      ],
    },
    {
      name: 'the funds',
      call: 'fetchXtsBalance',
      sent: [{ to: 'POST https://kambala.test/api/Limits', body: { 'jData=': { uid: 'U1', actid: 'C1' } } }],
    },
    {
      name: 'the login',
      call: 'fetchInteractiveLogin',
      account: { brokerServer: 'Kambala', InteractiveUrl: 'https://kambala.test/api//', payload },
      sent: [
        {
          to: 'POST https://kambala.test/api/GenAcsTok',
          headers: loginHeaders,
          body: { 'jData=': payload },
          reply: { stat: 'Ok', susertoken: 'session', refresh_token: 'refresh' },
        },
      ],
      answer: { token_Data: { interactive_token: 'session', sid: 'refresh' } },
    },
    {
      name: "a login at the broker's own address",
      call: 'fetchInteractiveLogin',
      account: { brokerServer: 'Kambala', InteractiveUrl: '', payload },
      sent: [
        {
          to: 'POST https://default.kambala.test/NorenWClientAPI/GenAcsTok',
          headers: loginHeaders,
          body: { 'jData=': payload },
          reply: { stat: 'Ok', access_token: 'session' },
        },
      ],
      answer: {
        token_Data: {
          interactive_token: 'session',
          interactive_url: 'https://default.kambala.test/NorenWClientAPI',
        },
      },
    },
    ...[
      { reply: { stat: 'Not_Ok' }, message: 'Kambala authentication failed' },
      { status: 401, reply: { emsg: 'Invalid code' }, message: 'Invalid code' },
    ].map(({ message, ...refusal }) => ({
      name: `a login refused with "${message}"`,
      call: 'fetchInteractiveLogin' as const,
      account: { brokerServer: 'Kambala', payload },
      sent: [
        {
          to: 'POST https://kambala.test/api/GenAcsTok',
          headers: loginHeaders,
          body: { 'jData=': payload },
          ...refusal,
        },
      ],
      answer: { isError: true, message },
    })),
  ],
};
