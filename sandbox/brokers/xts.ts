import type { Session } from '../exchange/exchange';
import { isRightCode } from '../exchange/oneTimeCode';
import type { Order, OrderTerms, Position, Trade, TradingAccount } from '../exchange/tradingAccount';
import {
  type Answer,
  callsBelow,
  checkFields,
  type Handler,
  isFilled,
  isNumber,
  isNumberText,
  isText,
  json,
  type Rule,
  type Service,
  type ServiceRequest,
  serviceOf,
} from '../http/service';
import { refuseUnless } from '../refusal';
import {
  contractById,
  isTag,
  limitOf,
  optionSegment,
  pendingQuantity,
  positionFigures,
  tradedToday,
  type World,
} from './broker';

/** What an XTS host lookup asks for. */
export const hostLookupPassword = '2021HostLookUpAccess';

const success = (description: string, result: unknown): Answer =>
  json({ type: 'success', code: 's-0001', description, result });

const refuse = (description: string, status = 400): Answer =>
  json({ type: 'error', code: 'e-0001', description, result: {} }, status);

/** "2026-08-10T10:00:00.000", in the time of the machine. Every answer writes it for each order and trade of the day. */
const time = (value: number): string =>
  new Date(value - new Date(value).getTimezoneOffset() * 60_000).toISOString().slice(0, -1);

const statuses: Record<Order['status'], string> = {
  waiting: 'New',
  open: 'New',
  replaced: 'Replaced',
  filled: 'Filled',
  cancelled: 'Cancelled',
  rejected: 'Rejected',
};

/** One row of the order book, which the order stream sends as well. */
export const xtsOrder = (account: TradingAccount, order: Order) => ({
  LoginID: account.clientCode,
  ClientID: account.clientCode,
  AppOrderID: Number(order.id),
  OrderReferenceID: '',
  GeneratedBy: 'TWSAPI',
  ExchangeOrderID: order.status === 'rejected' ? '' : `1${order.id}`,
  OrderCategoryType: 'NORMAL',
  ExchangeSegment: optionSegment(order.contract),
  ExchangeInstrumentID: order.contract.ids.xts,
  TradingSymbol: order.contract.symbol,
  OrderSide: order.side,
  OrderType: order.triggerPrice > 0 ? 'StopLimit' : order.limitPrice > 0 ? 'Limit' : 'Market',
  ProductType: 'NRML',
  TimeInForce: order.isImmediate ? 'IOC' : 'DAY',
  OrderPrice: order.limitPrice,
  OrderQuantity: order.quantity,
  OrderStopPrice: order.triggerPrice,
  OrderStatus:
    order.status === 'open' && order.filledQuantity > 0 ? 'PartiallyFilled' : statuses[order.status],
  OrderAverageTradedPrice: order.averagePrice || '',
  LeavesQuantity: pendingQuantity(order),
  CumulativeQuantity: order.filledQuantity,
  OrderDisclosedQuantity: 0,
  OrderGeneratedDateTime: time(order.placedAt),
  ExchangeTransactTime: time(order.changedAt),
  LastUpdateDateTime: time(order.changedAt),
  CancelRejectReason: order.reason,
  OrderUniqueIdentifier: order.tag,
});

/** One row of the trade book, which the order stream sends as well. */
export const xtsTrade = (account: TradingAccount, trade: Trade) => ({
  ...xtsOrder(account, trade.order),
  ExecutionID: trade.id,
  LastTradedPrice: trade.price,
  LastTradedQuantity: trade.quantity,
  LastExecutionTransactTime: time(trade.time),
});

const positionRow = (world: World, account: TradingAccount, position: Position, isNetWise: boolean) => {
  const shown = isNetWise ? position : tradedToday(position);
  const figures = positionFigures(world, shown);
  return {
    AccountID: account.clientCode,
    TradingSymbol: position.contract.symbol,
    ExchangeSegment: optionSegment(position.contract),
    ExchangeInstrumentId: String(position.contract.ids.xts),
    ProductType: 'NRML',
    Marketlot: String(position.contract.underlying.lotSize),
    Multiplier: '1',
    BuyAveragePrice: String(figures.buyAverage),
    SellAveragePrice: String(figures.sellAverage),
    OpenBuyQuantity: String(figures.buyQuantity),
    OpenSellQuantity: String(figures.sellQuantity),
    Quantity: String(shown.netQuantity),
    BuyAmount: String(figures.buyValue),
    SellAmount: String(figures.sellValue),
    NetAmount: String(figures.sellValue - figures.buyValue),
    MTM: String(figures.profit),
  };
};

const isNumeric = (value: unknown): boolean => isNumber(value) || isNumberText(value);

const orderFields = {
  exchangeSegment: ['NSEFO', 'BSEFO'],
  exchangeInstrumentID: isNumeric,
  productType: ['NRML'],
  orderType: ['LIMIT', 'MARKET', 'StopLimit'],
  orderSide: ['BUY', 'SELL'],
  timeInForce: ['DAY', 'IOC'],
  disclosedQuantity: [0],
  orderQuantity: isNumber,
  limitPrice: isNumber,
  stopPrice: isNumber,
  clientID: isFilled,
  orderUniqueIdentifier: isTag,
  apiOrderSource: isFilled,
};

const modifyFields = {
  appOrderID: isFilled,
  modifiedProductType: ['NRML'],
  modifiedOrderType: (type: unknown) => /^(limit|market|stoplimit)$/i.test(String(type)),
  modifiedOrderQuantity: isNumber,
  modifiedDisclosedQuantity: isNumeric,
  modifiedLimitPrice: isNumber,
  modifiedStopPrice: isNumber,
  modifiedTimeInForce: (validity: unknown) => /^(day|ioc)$/i.test(String(validity)),
  orderUniqueIdentifier: isFilled,
  'tradingSymbol?': isText,
  'exchangeSegment?': isText,
  'clientID?': isText,
};

/** The price and the trigger that an order type takes. */
const prices = (
  type: string,
  limit: unknown,
  stop: unknown,
): Pick<OrderTerms, 'limitPrice' | 'triggerPrice'> => {
  const isStop = type.toLowerCase() === 'stoplimit';
  refuseUnless(isStop === Number(stop) > 0, `stopPrice ${stop} does not fit the order type`);
  return { limitPrice: limitOf(type.toLowerCase() !== 'market', limit), triggerPrice: Number(stop) };
};

/** Dealers name the client they trade for; to everyone else the session says it. */
const checkClient = ({ account }: Session, named: unknown): void => {
  const isOwn = named === account.clientCode;
  refuseUnless(isOwn || (!account.isDealer && (!named || named === '*****')), 'Invalid clientID');
};

/**
 * The trading calls of one installation. Some installations open sessions only with what the host lookup or
 * a one-time code has earned.
 */
const tradingCalls = (world: World, proofs: Record<string, Rule>): Record<string, Handler> => {
  const { exchange } = world;
  const session = (request: ServiceRequest) =>
    exchange.session('xts', request.header('authorization'), 'Invalid Token', 400);
  const ownBook = (request: ServiceRequest): TradingAccount => {
    const open = session(request);
    refuseUnless(!open.account.isDealer, 'Dealers have books of their own');
    checkClient(open, request.query.get('clientID'));
    return open.account;
  };
  const dealerBook = (request: ServiceRequest): TradingAccount => {
    const { account } = session(request);
    refuseUnless(account.isDealer, 'Only dealers may read this');
    return account;
  };

  const positions = (world: World, account: TradingAccount, dayOrNet: string | null) => {
    refuseUnless(dayOrNet === 'DayWise' || dayOrNet === 'NetWise', 'dayOrNet has an invalid value');
    const rows = account
      .readPositions()
      .map((position) => positionRow(world, account, position, dayOrNet === 'NetWise'));
    return success('Success position', { positionList: rows });
  };
  const orders = (account: TradingAccount) =>
    success(
      'Success order book',
      account.ordersToday.map((order) => xtsOrder(account, order)),
    );
  const trades = (account: TradingAccount) =>
    success(
      'Success trade book',
      account.tradesToday.map((trade) => xtsTrade(account, trade)),
    );

  return {
    'POST /auth/verifytotp': (request) => {
      const body = request.json();
      checkFields(body, {
        source: ['TWSAPI'],
        userID: isFilled,
        appKey: isFilled,
        password: isFilled,
        pin: isFilled,
      });
      const account = exchange.find('xts', {
        marketUserId: String(body.userID),
        InteractiveApiKey: String(body.appKey),
        password: String(body.password),
      });
      refuseUnless(account && isRightCode(account, body.pin), 'Invalid user id, password or PIN', 401);
      return success('PIN verified', { accessToken: exchange.openSession(account).token });
    },
    'POST /user/session': (request) => {
      const body = request.json();
      checkFields(body, { appKey: isFilled, secretKey: isFilled, source: ['WebAPI'], ...proofs });
      const account = exchange.find('xts', {
        InteractiveApiKey: String(body.appKey),
        InteractiveSecretKey: String(body.secretKey),
      });
      refuseUnless(account, 'Invalid appKey or secretKey', 401);
      if (body.accessToken) {
        const verified = exchange.session('xts', String(body.accessToken), 'Invalid accessToken');
        refuseUnless(verified.account === account, 'Invalid accessToken', 401);
      }
      return success('Valid User.', {
        token: exchange.login(account).token,
        userID: account.clientCode,
        clientCodes: [account.clientCode],
        isInvestorClient: !account.isDealer,
      });
    },
    'POST /orders': (request) => {
      const open = session(request);
      const body = request.json();
      checkFields(body, orderFields);
      checkClient(open, body.clientID);
      const order = open.account.place({
        contract: contractById(world, 'xts', body.exchangeInstrumentID, body.exchangeSegment),
        side: body.orderSide as OrderTerms['side'],
        quantity: Number(body.orderQuantity),
        ...prices(String(body.orderType), body.limitPrice, body.stopPrice),
        isImmediate: body.timeInForce === 'IOC',
        tag: String(body.orderUniqueIdentifier),
      });
      return success('Request sent', {
        AppOrderID: Number(order.id),
        OrderUniqueIdentifier: order.tag,
        ClientID: open.account.clientCode,
      });
    },
    'PUT /orders': (request) => {
      const open = session(request);
      const body = request.json();
      checkFields(body, modifyFields);
      checkClient(open, body.clientID);
      refuseUnless(
        request.query.get('appOrderID') === body.appOrderID,
        'appOrderID differs from the address',
      );
      const order = open.account.modify(String(body.appOrderID), {
        quantity: Number(body.modifiedOrderQuantity),
        tag: String(body.orderUniqueIdentifier),
        ...prices(String(body.modifiedOrderType), body.modifiedLimitPrice, body.modifiedStopPrice),
      });
      return success('Order modification request sent', { AppOrderID: Number(order.id) });
    },
    'DELETE /orders': (request) => {
      const open = session(request);
      checkClient(open, request.query.get('clientID'));
      const order = open.account.cancel(request.query.get('appOrderID') ?? '');
      return success('Order cancellation request sent', { AppOrderID: Number(order.id) });
    },
    'POST /orders/cancelall': (request) => {
      const open = session(request);
      const body = request.json();
      checkFields(body, {
        exchangeSegment: ['NSEFO', 'BSEFO'],
        exchangeInstrumentID: isNumber,
        'clientID?': isText,
      });
      checkClient(open, body.clientID);
      const cancelled = open.account.cancelAll(
        ({ contract }) =>
          optionSegment(contract) === body.exchangeSegment &&
          (body.exchangeInstrumentID === 0 || contract.ids.xts === body.exchangeInstrumentID),
      );
      return success('Cancel all request sent', { AppOrderID: cancelled.map((order) => Number(order.id)) });
    },
    'GET /portfolio/positions': (request) =>
      positions(world, ownBook(request), request.query.get('dayOrNet')),
    'GET /portfolio/dealerpositions': (request) =>
      positions(world, dealerBook(request), request.query.get('dayOrNet')),
    'GET /orders': (request) => orders(ownBook(request)),
    'GET /orders/dealerorderbook': (request) => orders(dealerBook(request)),
    'GET /orders/trades': (request) => trades(ownBook(request)),
    'GET /orders/dealertradebook': (request) => trades(dealerBook(request)),
    'GET /user/balance': (request) => {
      const open = session(request);
      checkClient(open, request.query.get('clientID'));
      const { funds, marginUsed } = open.account;
      const limits = {
        cashAvailable: String(funds),
        netMarginAvailable: String(funds - marginUsed),
        marginUtilized: String(marginUsed),
      };
      return success('Success balance', {
        BalanceList: [{ limitHeader: 'ALL|ALL|ALL', limitObject: { RMSSubLimits: limits } }],
      });
    },
  };
};

export const xts = (world: World): Service => {
  const uniqueKeys = new Set<unknown>();

  const hostLookup =
    (version: string): Handler =>
    (request) => {
      checkFields(request.json(), { AccessPassword: [hostLookupPassword], version: [version] });
      const uniqueKey = `lookup-${uniqueKeys.size + 1}`;
      uniqueKeys.add(uniqueKey);
      return success('Host found', { uniqueKey, connectionString: `${world.url}/xts/hosted/interactive` });
    };

  return serviceOf(
    'xts',
    {
      'POST /hostlookup': hostLookup('interactive_1.0.1'),
      'POST /v2/hostlookup': hostLookup('interactive_1.0.2'),
      ...callsBelow('/hosted/interactive', tradingCalls(world, { uniqueKey: (key) => uniqueKeys.has(key) })),
      ...callsBelow('/interactive', tradingCalls(world, {})),
      ...callsBelow('/totp/interactive', tradingCalls(world, { accessToken: isFilled })),
    },
    refuse,
  );
};
