import dayjs from 'dayjs';
import type { Session } from '../exchange/exchange';
import { isRightCode } from '../exchange/oneTimeCode';
import type { Order, OrderTerms, Trade, TradingAccount } from '../exchange/tradingAccount';
import {
  type Answer,
  callsBelow,
  checkFields,
  type Handler,
  isFilled,
  isNumberText,
  isText,
  json,
  type Service,
  type ServiceRequest,
  serviceOf,
} from '../http/service';
import type { Contract } from '../market/contracts';
import { refuseUnless } from '../refusal';
import {
  contractById,
  isTag,
  limitOf,
  optionExchange,
  orderStatuses,
  pendingQuantity,
  positionFigures,
  type World,
} from './broker';

const success = (data: unknown): Answer => json({ status: true, message: 'SUCCESS', errorcode: '', data });

/** Most refusals come with the HTTP status of a success. */
const refuse = (message: string, status = 200): Answer =>
  json({ status: false, success: false, message, errorcode: 'AB1000', data: null }, status);

const time = (value: number): string => dayjs(value).format('DD-MMM-YYYY HH:mm:ss');

const statuses = { ...orderStatuses, replaced: 'modified' };

const contractFields = (contract: Contract) => ({
  tradingsymbol: contract.symbols.AngleOne,
  symboltoken: String(contract.ids.AngleOne),
  exchange: optionExchange(contract),
  instrumenttype: 'OPTIDX',
  strikeprice: contract.strike.toFixed(1),
  optiontype: contract.type,
  expirydate: contract.expiryWord,
  lotsize: String(contract.underlying.lotSize),
});

/** One row of the order book, which the order stream sends as well. */
export const angelOneOrder = (order: Order) => ({
  ...contractFields(order.contract),
  variety: 'NORMAL',
  ordertype: order.limitPrice > 0 ? 'LIMIT' : 'MARKET',
  producttype: 'CARRYFORWARD',
  duration: 'DAY',
  price: order.limitPrice,
  triggerprice: order.triggerPrice,
  quantity: String(order.quantity),
  disclosedquantity: '0',
  squareoff: 0,
  stoploss: 0,
  transactiontype: order.side,
  averageprice: order.averagePrice,
  filledshares: String(order.filledQuantity),
  unfilledshares: String(pendingQuantity(order)),
  orderid: order.id,
  uniqueorderid: `u-${order.id}`,
  text: order.reason,
  status: statuses[order.status],
  orderstatus: statuses[order.status],
  updatetime: time(order.changedAt),
  exchtime: time(order.changedAt),
  ordertag: order.tag,
});

const tradeRow = ({ order, ...trade }: Trade) => ({
  ...contractFields(order.contract),
  producttype: 'CARRYFORWARD',
  transactiontype: order.side,
  fillprice: trade.price.toFixed(2),
  fillsize: String(trade.quantity),
  fillid: trade.id,
  filltime: dayjs(trade.time).format('HH:mm:ss'),
  orderid: order.id,
});

const positionRows = (world: World, account: TradingAccount) =>
  account.readPositions().map((position) => {
    const figures = positionFigures(world, position);
    const average = (value: number, quantity: number) => (quantity ? value / quantity : 0).toFixed(2);
    return {
      ...contractFields(position.contract),
      symbolname: position.contract.underlying.name,
      producttype: 'CARRYFORWARD',
      buyqty: String(position.buyQuantity),
      sellqty: String(position.sellQuantity),
      buyamount: figures.dayBuyValue.toFixed(2),
      sellamount: figures.daySellValue.toFixed(2),
      buyavgprice: average(figures.dayBuyValue, position.buyQuantity),
      sellavgprice: average(figures.daySellValue, position.sellQuantity),
      cfbuyqty: String(figures.carriedBuyQuantity),
      cfsellqty: String(figures.carriedSellQuantity),
      cfbuyamount: figures.carriedBuyValue.toFixed(2),
      cfsellamount: figures.carriedSellValue.toFixed(2),
      totalbuyvalue: figures.buyValue.toFixed(2),
      totalsellvalue: figures.sellValue.toFixed(2),
      totalbuyavgprice: figures.buyAverage.toFixed(2),
      totalsellavgprice: figures.sellAverage.toFixed(2),
      netqty: String(position.netQuantity),
      netvalue: (figures.sellValue - figures.buyValue).toFixed(2),
      ltp: figures.lastPrice.toFixed(2),
      pnl: figures.profit.toFixed(2),
    };
  });

const clientHeaders = ['x-clientlocalip', 'x-clientpublicip', 'x-macaddress'];

/** Every call names the program's API key and the machine that it runs on; gives the key. */
const apiKey = (request: ServiceRequest): string => {
  const isNamed = request.header('x-usertype') === 'USER' && request.header('x-sourceid') === 'WEB';
  refuseUnless(isNamed && clientHeaders.every((name) => request.header(name)), 'Client headers are missing');
  return request.header('x-privatekey');
};

/** What the market feed takes in place of a session's own token. */
export const angelOneFeedToken = (token: string): string => `feed-${token}`;

export const angelOne = (world: World): Service => {
  const { exchange } = world;
  const bearer = (request: ServiceRequest): string =>
    request.header('authorization').match(/^Bearer (.+)$/)?.[1] ?? '';

  const openSession = (account: TradingAccount): Answer => {
    const { token } = exchange.login(account);
    return success({
      jwtToken: token,
      refreshToken: exchange.openSession(account).token,
      feedToken: angelOneFeedToken(token),
    });
  };

  const loginCalls: Record<string, Handler> = {
    'POST /user/v1/loginByPassword': (request) => {
      const key = apiKey(request);
      const body = request.json();
      checkFields(body, { clientcode: isFilled, password: isFilled, totp: isFilled });
      const account = exchange.find('AngleOne', { interactiveUserId: String(body.clientcode) });
      refuseUnless(account?.credentials.InteractiveApiKey === key, 'Invalid API Key');
      refuseUnless(account.credentials.password === body.password, 'Invalid username or password');
      refuseUnless(isRightCode(account, body.totp), 'Invalid totp');
      return openSession(account);
    },
    'POST /jwt/v1/generateTokens': (request) => {
      const key = apiKey(request);
      const body = request.json();
      checkFields(body, { refreshToken: isFilled });
      refuseUnless(bearer(request), 'Invalid Token');
      const { account } = exchange.session('AngleOne', String(body.refreshToken), 'Invalid Token', 200);
      refuseUnless(account.credentials.InteractiveApiKey === key, 'Invalid API Key');
      return openSession(account);
    },
  };

  const account = (request: ServiceRequest): TradingAccount => {
    const key = apiKey(request);
    const session: Session = exchange.session('AngleOne', bearer(request), 'Invalid Token');
    refuseUnless(session.account.credentials.InteractiveApiKey === key, 'Invalid API Key');
    return session.account;
  };

  /** An order names its contract by id and by symbol; both must mean the same one. */
  const contract = (token: unknown, symbol: unknown, segment: unknown): Contract => {
    const found = contractById(world, 'AngleOne', token, segment);
    refuseUnless(found.symbols.AngleOne === symbol, 'tradingsymbol and symboltoken differ');
    return found;
  };

  const termFields = {
    variety: ['NORMAL'],
    tradingsymbol: isFilled,
    symboltoken: isNumberText,
    exchange: ['NFO', 'BFO'],
    ordertype: ['LIMIT', 'MARKET'],
    producttype: ['CARRYFORWARD'],
    duration: ['DAY'],
    price: isNumberText,
    quantity: isNumberText,
  };

  const tradingCalls: Record<string, Handler> = {
    'POST /order/v1/placeOrder': (request) => {
      const client = account(request);
      const body = request.json();
      checkFields(body, { ...termFields, transactiontype: ['BUY', 'SELL'], ordertag: isTag });
      const order = client.place({
        contract: contract(body.symboltoken, body.tradingsymbol, body.exchange),
        side: body.transactiontype as OrderTerms['side'],
        quantity: Number(body.quantity),
        limitPrice: limitOf(body.ordertype === 'LIMIT', body.price),
        triggerPrice: 0,
        tag: String(body.ordertag),
      });
      return success({ script: body.tradingsymbol, orderid: order.id, uniqueorderid: `u-${order.id}` });
    },
    'POST /order/v1/modifyOrder': (request) => {
      const client = account(request);
      const body = request.json();
      checkFields(body, { ...termFields, orderid: isFilled, ordertag: isText });
      const meant = contract(body.symboltoken, body.tradingsymbol, body.exchange);
      refuseUnless(
        client.order(String(body.orderid)).contract === meant,
        'The order is for another instrument',
      );
      const order = client.modify(String(body.orderid), {
        quantity: Number(body.quantity),
        limitPrice: limitOf(body.ordertype === 'LIMIT', body.price),
      });
      return success({ orderid: order.id, uniqueorderid: `u-${order.id}` });
    },
    'POST /order/v1/cancelOrder': (request) => {
      const client = account(request);
      const body = request.json();
      checkFields(body, { variety: ['NORMAL'], orderid: isFilled });
      return success({ orderid: client.cancel(String(body.orderid)).id });
    },
    'GET /order/v1/getOrderBook': (request) => success(account(request).ordersToday.map(angelOneOrder)),
    'GET /order/v1/getTradeBook': (request) => success(account(request).tradesToday.map(tradeRow)),
    'GET /order/v1/getPosition': (request) => success(positionRows(world, account(request))),
    'GET /user/v1/getRMS': (request) => {
      const { funds, marginUsed } = account(request);
      return success({
        net: String(funds - marginUsed),
        availablecash: String(funds - marginUsed),
        utiliseddebits: String(marginUsed),
      });
    },
  };

  return serviceOf(
    'angelone',
    {
      ...callsBelow('/rest/auth/angelbroking', loginCalls),
      ...callsBelow('/rest/secure/angelbroking', tradingCalls),
    },
    refuse,
  );
};
