import dayjs from 'dayjs';
import { readOrderTag } from '../../src/model';
import { isRightCode } from '../exchange/oneTimeCode';
import type { Order, Position, Trade, TradingAccount } from '../exchange/tradingAccount';
import {
  type Answer,
  callsBelow,
  checkFields,
  type Fields,
  type Handler,
  isFilled,
  isNumberText,
  json,
  parseFields,
  type Service,
  type ServiceRequest,
  serviceOf,
} from '../http/service';
import type { Contract } from '../market/contracts';
import { refuseUnless } from '../refusal';
import {
  contractBySymbol,
  isTag,
  limitOf,
  orderStatuses,
  pendingQuantity,
  positionFigures,
  type World,
} from './broker';

const success = (fields: Fields): Answer => json({ stat: 'Ok', stCode: 200, ...fields });

const refuse = (message: string, status = 400): Answer =>
  json(
    {
      stat: 'Not_Ok',
      stCode: status === 200 ? 1009 : status,
      errMsg: message,
      message,
      error: [{ code: String(status), message }],
    },
    status,
  );

const segmentOf = (contract: Contract): string =>
  contract.underlying.exchange === 'NSE' ? 'nse_fo' : 'bse_fo';
const time = (value: number): string => dayjs(value).format('DD-MMM-YYYY HH:mm:ss');

/** One row of the order book, which the order stream sends as well. */
export const kotakOrder = (account: TradingAccount, order: Order) => ({
  usrId: account.clientCode,
  actId: account.clientCode,
  nOrdNo: order.id,
  // Only an order from the broker's own screens has this id.
  GuiOrdId: readOrderTag(order.tag).isOwn ? '' : `G${order.id}`,
  exSeg: segmentOf(order.contract),
  exch: order.contract.underlying.exchange,
  tok: String(order.contract.ids.Kotak),
  trdSym: order.contract.symbols.Kotak,
  sym: order.contract.underlying.name,
  expDt: dayjs(order.contract.expiryDay).format('DD MMM YYYY'),
  optTp: order.contract.type,
  stkPrc: order.contract.strike.toFixed(2),
  trnsTp: order.side === 'BUY' ? 'B' : 'S',
  prcTp: order.limitPrice > 0 ? 'L' : 'MKT',
  prc: order.limitPrice.toFixed(2),
  trgPrc: order.triggerPrice.toFixed(2),
  avgPrc: order.averagePrice.toFixed(2),
  qty: order.quantity,
  fldQty: order.filledQuantity,
  unFldSz: pendingQuantity(order),
  dscQty: 0,
  prod: 'NRML',
  vldt: 'DAY',
  stat: orderStatuses[order.status],
  ordSt: orderStatuses[order.status],
  rejRsn: order.reason || '--',
  ordDtTm: time(order.placedAt),
  strategyCode: order.tag,
});

const tradeRow = (account: TradingAccount, { order, ...trade }: Trade) => ({
  ...kotakOrder(account, order),
  flId: trade.id,
  fldQty: trade.quantity,
  avgPrc: trade.price.toFixed(2),
  flTm: time(trade.time),
  rptTp: 'fill',
});

/** One row of the positions, which the order stream sends as well. */
export const kotakPosition = (world: World, account: TradingAccount, position: Position) => {
  const { contract } = position;
  const figures = positionFigures(world, position);
  return {
    actId: account.clientCode,
    prod: 'NRML',
    exSeg: segmentOf(contract),
    sym: contract.underlying.name,
    trdSym: contract.symbols.Kotak,
    tok: String(contract.ids.Kotak),
    expDt: dayjs(contract.expiryDay).format('DD MMM YYYY'),
    optTp: contract.type,
    stkPrc: contract.strike.toFixed(2),
    lotSz: String(contract.underlying.lotSize),
    flBuyQty: String(position.buyQuantity),
    flSellQty: String(position.sellQuantity),
    buyAmt: figures.dayBuyValue.toFixed(2),
    sellAmt: figures.daySellValue.toFixed(2),
    cfBuyQty: String(figures.carriedBuyQuantity),
    cfSellQty: String(figures.carriedSellQuantity),
    cfBuyAmt: figures.carriedBuyValue.toFixed(2),
    cfSellAmt: figures.carriedSellValue.toFixed(2),
  };
};

/** The second value that every call of a session names. */
export const kotakSessionId = (token: string): string => `sid-${token.slice(0, 16)}`;

export const kotak = (world: World): Service => {
  const { exchange } = world;

  const checkKey = (request: ServiceRequest) =>
    refuseUnless(request.header('neo-fin-key') === 'neotradeapi', 'Invalid neo-fin-key', 401);

  const loginCalls: Record<string, Handler> = {
    'POST /tradeApiLogin': (request) => {
      checkKey(request);
      const body = request.json();
      checkFields(body, { ucc: isFilled, totp: isFilled, mobileNumber: isFilled });
      const account = exchange.find('Kotak', {
        interactiveUserId: String(body.ucc),
        marketUserId: String(body.mobileNumber),
        InteractiveSecretKey: request.header('authorization'),
      });
      refuseUnless(account, 'Invalid UCC, mobile number or access token', 401);
      refuseUnless(isRightCode(account, body.totp), 'Invalid TOTP', 401);
      const { token } = exchange.openSession(account);
      return json({ data: { token, sid: kotakSessionId(token), kType: 'View', ucc: account.clientCode } });
    },
    'POST /tradeApiValidate': (request) => {
      checkKey(request);
      const body = request.json();
      checkFields(body, { mpin: isFilled });
      const { account, token: viewToken } = exchange.session('Kotak', request.header('auth'));
      refuseUnless(request.header('sid') === kotakSessionId(viewToken), 'Invalid sid', 401);
      refuseUnless(body.mpin === account.credentials.password, 'Invalid MPIN', 401);
      const { token } = exchange.login(account);
      return json({
        data: {
          token,
          sid: kotakSessionId(token),
          hsServerId: 'server1',
          baseUrl: `${world.url}/kotak/trade`,
          kType: 'Trade',
          ucc: account.clientCode,
        },
      });
    },
  };

  const account = (request: ServiceRequest): TradingAccount => {
    checkKey(request);
    const { account, token } = exchange.session('Kotak', request.header('auth'), 'Invalid session');
    refuseUnless(request.header('sid') === kotakSessionId(token), 'Invalid session', 401);
    return account;
  };

  const orderBody = (request: ServiceRequest): Fields => {
    const form = request.form();
    checkFields(form, { jData: isFilled });
    return parseFields(form.jData ?? '');
  };

  const tradingCalls: Record<string, Handler> = {
    'POST /order/rule/ms/place': (request) => {
      const client = account(request);
      const body = orderBody(request);
      checkFields(body, {
        am: ['NO'],
        dq: ['0'],
        es: ['nse_fo', 'bse_fo'],
        mp: ['0'],
        pc: ['NRML'],
        pf: ['N'],
        pr: isNumberText,
        pt: ['L', 'MKT'],
        qt: isNumberText,
        rt: ['DAY'],
        tp: ['0'],
        ts: isFilled,
        tt: ['B', 'S'],
        sc: isTag,
      });
      const order = client.place({
        contract: contractBySymbol(world, 'Kotak', body.ts, body.es),
        side: body.tt === 'B' ? 'BUY' : 'SELL',
        quantity: Number(body.qt),
        limitPrice: limitOf(body.pt === 'L', body.pr),
        triggerPrice: 0,
        tag: String(body.sc),
      });
      return success({ nOrdNo: order.id });
    },
    'POST /order/vr/modify': (request) => {
      const client = account(request);
      const body = orderBody(request);
      checkFields(body, {
        tk: isNumberText,
        mp: ['0'],
        pc: ['NRML'],
        dd: ['NA'],
        dq: ['0'],
        vd: ['DAY'],
        ts: isFilled,
        tt: ['B', 'S'],
        pr: isNumberText,
        tp: ['0'],
        qt: isNumberText,
        no: isFilled,
        es: ['nse_fo', 'bse_fo'],
        pt: ['L', 'MKT'],
        am: ['NO'],
      });
      const { contract, side } = client.order(String(body.no));
      const isSame =
        String(contract.ids.Kotak) === body.tk &&
        contract.symbols.Kotak === body.ts &&
        segmentOf(contract) === body.es &&
        side[0] === body.tt;
      refuseUnless(isSame, 'The order is for another instrument or side');
      const order = client.modify(String(body.no), {
        quantity: Number(body.qt),
        limitPrice: limitOf(body.pt === 'L', body.pr),
      });
      return success({ nOrdNo: order.id });
    },
    'POST /order/cancel': (request) => {
      const client = account(request);
      const body = orderBody(request);
      checkFields(body, { on: (id) => isFilled(id) || typeof id === 'number', am: ['NO'] });
      return success({ result: client.cancel(String(body.on)).id });
    },
    'GET /user/orders': (request) => {
      const client = account(request);
      return success({ data: client.ordersToday.map((order) => kotakOrder(client, order)) });
    },
    'GET /user/trades': (request) => {
      const client = account(request);
      return success({ data: client.tradesToday.map((trade) => tradeRow(client, trade)) });
    },
    'GET /user/positions': (request) => {
      const client = account(request);
      return success({
        data: client.readPositions().map((each) => kotakPosition(world, client, each)),
      });
    },
    'POST /user/limits': (request) => {
      const { funds, marginUsed } = account(request);
      checkFields(orderBody(request), { seg: ['ALL'], exch: ['ALL'], prod: ['ALL'] });
      return success({ Net: (funds - marginUsed).toFixed(2), MarginUsed: marginUsed.toFixed(2) });
    },
  };

  return serviceOf(
    'kotak',
    { ...callsBelow('/login/1.0', loginCalls), ...callsBelow('/trade/quick', tradingCalls) },
    refuse,
  );
};
