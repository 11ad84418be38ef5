/*
 * Plays the Greek broker: it checks each request strictly, acts on a `TradingAccount` of the
 * sandbox's exchange and answers in the broker's own field names. A client first trades
 * credentials for a session token; the calls below '/server' find the account by that token in the
 * `authorization` header. Requests to the service calls mostly pass through `envelope` or `query`,
 * which undo the base64 that dealers use, and answers return through `answer`, which applies it
 * again. Ids derived from the client code, such as `gcid-` and `session-`, are handed out by the
 * login services and demanded by later calls.
 */
import type { Order, TradingAccount } from '../exchange/tradingAccount';
import {
  type Answer,
  callsBelow,
  checkFields,
  type Fields,
  type Handler,
  isFilled,
  isNumber,
  isNumberText,
  isText,
  json,
  parseFields,
  type Service,
  type ServiceRequest,
  serviceOf,
} from '../http/service';
import type { Contract } from '../market/contracts';
import { refuseUnless } from '../refusal';
import { contractById, limitOf, pendingQuantity, positionFigures, tradedToday, type World } from './broker';

/**
 * The success form: `error` is present but empty, where `refuse` puts its message.
 */
const reply = (svcName: string, data: unknown): Fields => ({ response: { svcName, error: '', data } });

/**
 * The message stands at the top and again inside `response`, so a reader of either place finds it.
 * The status is 400 unless the caller names another.
 */
const refuse = (message: string, status = 400): Answer =>
  json({ message, response: { error: message, message } }, status);

/**
 * A stop order that still waits and an order open on the market look the same here; both are
 * 'Pending'.
 */
const statuses: Record<Order['status'], string> = {
  waiting: 'Pending',
  open: 'Pending',
  replaced: 'Modified',
  filled: 'Traded',
  cancelled: 'Cancelled',
  rejected: 'RMS Rejected',
};

/**
 * The same two codes that NewOrderRequest accepts as `segment`: '2' for NSE and '5' for the other
 * exchange.
 */
const segmentOf = (contract: Contract): string => (contract.underlying.exchange === 'NSE' ? '2' : '5');

/** One row of the order book, which the order stream sends as well. */
export const greekOrder = (account: TradingAccount, order: Order) => ({
  gorderid: order.id,
  eorderid: `1${order.id}`,
  userID: account.clientCode,
  GreekClientId: account.clientCode,
  symbol: order.contract.symbols.Greek,
  tradeSymbol: order.contract.underlying.name,
  token: String(order.contract.ids.Greek),
  exch_token: String(order.contract.ids.Greek),
  segment: segmentOf(order.contract),
  instrument: 'OPTIDX',
  side: order.side === 'BUY' ? 1 : 2,
  order_type: order.limitPrice > 0 ? 1 : 2,
  product: '0',
  validity: '0',
  qty: order.quantity,
  pending_qty: pendingQuantity(order),
  disclosed_qty: 0,
  price: order.limitPrice,
  trigger_price: order.triggerPrice,
  AvgTrdPrice: order.averagePrice,
  order_status: statuses[order.status],
  reason: order.reason,
  remarks: order.reason,
  LogTime: Math.floor(order.placedAt / 1000),
  lu_time_exchange: Math.floor(order.changedAt / 1000),
  userTag: order.tag,
});

/**
 * With `isNetWise` the rows cover the whole position, otherwise only the part that `tradedToday`
 * leaves. There is a row for each position that the account reports, whichever view is asked for.
 */
const positionRows = (world: World, account: TradingAccount, isNetWise: boolean) =>
  account.readPositions().map((position) => {
    const { contract } = position;
    const figures = positionFigures(world, isNetWise ? position : tradedToday(position));
    return {
      description: contract.symbols.Greek,
      tradeSymbol: contract.underlying.name,
      instrument: 'OPTIDX',
      token: String(contract.ids.Greek),
      option_type: contract.type,
      strike_price: contract.strike,
      BuyQty: figures.buyQuantity,
      buyAmt: figures.buyValue,
      sellQty: figures.sellQuantity,
      sellAmt: figures.sellValue,
      ltp: figures.lastPrice,
    };
  });

/**
 * Builds the service around one `World`; the helpers inside close over it, and the state that
 * lasts between requests lives in the exchange and its accounts, not here.
 */
export const greek = (world: World): Service => {
  const { exchange } = world;

  // Must come first in a handler, because the account decides whether the rest of the request is
  // base64.
  const account = (request: ServiceRequest): TradingAccount =>
    exchange.session('Greek', request.header('authorization'), 'Invalid session token').account;

  /** Dealers write and read everything as base64. */
  const decode = (client: TradingAccount, text: string): string =>
    client.isDealer ? Buffer.from(text, 'base64').toString() : text;

  // A dealer gets the JSON as base64 under 'text/plain', so a reader must decode before parsing.
  // Refusals do not pass through here and stay plain JSON for everyone.
  const answer = (client: TradingAccount, body: unknown): Answer =>
    client.isDealer
      ? { status: 200, type: 'text/plain', text: Buffer.from(JSON.stringify(body)).toString('base64') }
      : json(body);

  /** The `request` record that every service call wraps its fields in. */
  const envelope = (client: TradingAccount, request: ServiceRequest): Fields => {
    // The content type has to agree with the kind of client: a dealer who sends plain JSON is
    // refused with 415 before the text is decoded. `startsWith` lets a charset follow the type.
    const type = client.isDealer ? 'text/plain' : 'application/json';
    refuseUnless(request.header('content-type').startsWith(type), `Content-Type must be ${type}`, 415);
    // Parses twice: once for the outer record, and again for its `request`, which is written back
    // to JSON so that `parseFields` judges it like any other body. A missing `request` becomes the
    // text 'null'.
    return parseFields(JSON.stringify(parseFields(decode(client, request.text)).request ?? null));
  };

  const query = (client: TradingAccount, request: ServiceRequest): URLSearchParams => {
    // For a dealer the query is one base64 text whose special characters may be percent-encoded,
    // so the escapes are undone first, then the base64, and only then is it split into names and
    // values.
    const named = new URLSearchParams(decode(client, decodeURIComponent(request.queryText)));
    // The query must name the session's own client, so one client cannot read another's books with
    // a valid token.
    refuseUnless(named.get('gscid') === client.clientCode, 'Invalid gscid');
    return named;
  };

  /** A login service, which answers about the user that its request names. */
  const loginService =
    (name: string, rules: Fields, data: (client: TradingAccount) => unknown): Handler =>
    (request) => {
      const client = account(request);
      const fields = envelope(client, request);
      refuseUnless(fields.svcName === name, `svcName must be ${name}`);
      // Login requests carry `gscid` either directly or inside `data`; the direct one wins if both
      // are there.
      const named = (fields.gscid ?? (fields.data as Fields | undefined)?.gscid) === client.clientCode;
      refuseUnless(named, 'Invalid gscid');
      // Rules are compared exactly, type included: the number 1 does not pass for '1'.
      for (const [field, value] of Object.entries(rules))
        refuseUnless(fields[field] === value, `Invalid ${field}`);
      return answer(client, data(client));
    };

  const serverCalls: Record<string, Handler> = {
    'POST /getLoginInfo': loginService('getLoginInfo', { svcVersion: '1.0.0', svcGroup: 'Login' }, (client) =>
      reply('getLoginInfo', { gcid: `gcid-${client.clientCode}` }),
    ),
    'POST /getFlagValues': loginService('getFlagValues', { svcVersion: '1.0.0' }, () =>
      reply('getFlagValues', { ...world.greekPorts, cCategory: '1' }),
    ),
    'POST /getSessionId': loginService('getSessionId', { svcGroup: 'Login' }, (client) => ({
      response: { svcName: 'getSessionId', error: '', sessionId: `session-${client.clientCode}` },
    })),
    'POST /getMappedRetailers': (request) => {
      // This service reads its `request` directly and answers with plain JSON for dealers as well,
      // bypassing `envelope` and `answer`.
      const client = account(request);
      const { svcName, data } = request.json().request as Fields;
      refuseUnless(svcName === 'getMappedRetailers', 'svcName must be getMappedRetailers');
      refuseUnless((data as Fields).gscid === client.clientCode, 'Invalid gscid');
      const retailers = [{ cGreekUserOrInvestorId: client.clientCode }];
      return json(reply('getMappedRetailers', { mappedretailersdata: retailers }));
    },
    'POST /NewOrderRequest': (request) => {
      const client = account(request);
      // Splits the order itself from the fields that describe the message, as each part has its
      // own rules.
      const { data, ...rest } = envelope(client, request);
      checkFields(rest, {
        response_format: ['json'],
        request_type: ['subscribe'],
        streaming_type: ['NewOrderRequest'],
      });
      const body = data as Fields;
      // A rule is either a list of allowed values or a test. Numbers must arrive as text here, and
      // `exchange` depends on `segment`: '2' demands 'NSE', while '5' demands 'BSE'.
      checkFields(body, {
        gtoken: [''],
        token: isNumberText,
        segment: ['2', '5'],
        side: ['1', '2'],
        gcid: [`gcid-${client.clientCode}`],
        validity: ['0'],
        price: isNumberText,
        exchange: [body.segment === '2' ? 'NSE' : 'BSE'],
        disclosed_qty: ['0'],
        tradeSymbol: isFilled,
        lot: isNumberText,
        order_type: ['1', '2'],
        product: ['0'],
        qty: isNumberText,
        is_post_closed: ['0'],
        is_preopen_order: ['0'],
        is_restapi: ['1'],
        iprocli: ['1', '2'],
        AccountNumber: ['', client.clientCode],
        algoId: [''],
        strategyName: ['GREEKSOFT'],
        tag: isText,
      });
      // The contract is found by id and segment; the name and the lots are then held against it,
      // so a request that contradicts itself never becomes an order.
      const contract = contractById(world, 'Greek', body.token, body.segment);
      refuseUnless(contract.underlying.name === body.tradeSymbol, 'tradeSymbol and token differ');
      // `lot` counts lots and `qty` counts units. With a lot size of 50, a `lot` of '2' requires a
      // `qty` of '100'.
      refuseUnless(Number(body.lot) * contract.underlying.lotSize === Number(body.qty), 'lot and qty differ');
      // The order is placed in units, not lots. Only `order_type` '1' makes it a limit order, the
      // same code that `greekOrder` shows for an order with a limit price.
      const order = client.place({
        contract,
        side: body.side === '1' ? 'BUY' : 'SELL',
        quantity: Number(body.qty),
        limitPrice: limitOf(body.order_type === '1', body.price),
        triggerPrice: 0,
        tag: String(body.tag),
      });
      return answer(client, reply('NewOrderRequest', { gorderid: order.id }));
    },
    'POST /SmallModifyOrderRequest': (request) => {
      const client = account(request);
      const { data, ...rest } = envelope(client, request);
      checkFields(rest, {
        response_format: ['json'],
        request_type: ['subscribe'],
        streaming_type: ['ModifyOrderRequest'],
      });
      const body = data as Fields;
      // Unlike a new order, a change sends `qty` and `lot` as real numbers, so the text '100' is
      // refused here.
      checkFields(body, {
        trigger_price: ['0'],
        gcid: [`gcid-${client.clientCode}`],
        validity: ['0'],
        // The price is a number, or the text '0'; no other text passes.
        price: (price) => isNumber(price) || price === '0',
        disclosed_qty: ['0'],
        order_type: ['1', '2'],
        qty: isNumber,
        lot: isNumber,
        gorderid: isFilled,
        amo: ['0'],
        gtdExpiry: [0],
      });
      // A change names no contract, so the lot size comes from the stored order. The order is
      // looked up in this client's account.
      const { lotSize } = client.order(String(body.gorderid)).contract.underlying;
      refuseUnless(Number(body.lot) * lotSize === body.qty, 'lot and qty differ');
      const order = client.modify(String(body.gorderid), {
        quantity: Number(body.qty),
        limitPrice: limitOf(body.order_type === '1', body.price),
      });
      return answer(client, reply('ModifyOrderRequest', { gorderid: order.id }));
    },
    'DELETE /Order/*': (request) => {
      const client = account(request);
      // The star in the path is the order's id, which arrives as the first of `parts`.
      return answer(client, reply('CancelOrderRequest', { gorderid: client.cancel(request.parts[0]!).id }));
    },
    'GET /getStrategyNameWiseNetPositionDetail': (request) => {
      const client = account(request);
      const type = query(client, request).get('type');
      // A missing `type` reads as null and is allowed. It selects today's trades, while 'expiry'
      // selects the whole net position.
      refuseUnless(['expiry', null].includes(type), 'Invalid type');
      return answer(client, { data: positionRows(world, client, type === 'expiry') });
    },
    'GET /getOrderBookDetailWithLegV2': (request) => {
      const client = account(request);
      const named = query(client, request);
      refuseUnless(named.get('exchangeType') === 'ALL', 'Invalid exchangeType');
      refuseUnless(named.get('ClientCode') === `gcid-${client.clientCode}`, 'Invalid ClientCode');
      // Two parameters state the kind of book and must agree: 'ALL' lists all of today's orders,
      // 'Traded' only those with some quantity filled, including a part.
      const kind = named.get('Order_Status');
      refuseUnless(
        (kind === 'ALL' || kind === 'Traded') && named.get('Ordertype') === kind,
        'Invalid Order_Status',
      );
      // The trade book lists the orders that have traded, not their trades.
      const orders = client.ordersToday.filter(({ filledQuantity }) => kind === 'ALL' || filledQuantity > 0);
      return answer(client, { data: orders.map((order) => greekOrder(client, order)) });
    },
    'POST /MarginDetailRequest': (request) => {
      const client = account(request);
      const { data, ...rest } = envelope(client, request);
      checkFields(rest, {
        FormFactor: ['M'],
        svcGroup: ['portfolio'],
        svcVersion: ['1.0.0'],
        streaming_type: ['MarginDetailRequest'],
        request_type: ['subscribe'],
      });
      // `sessionId` must be the one that getSessionId gives this client. `segment` is the number 2
      // here, although orders carry it as text.
      checkFields(data as Fields, {
        gcid: [`gcid-${client.clientCode}`],
        sessionId: [`session-${client.clientCode}`],
        segment: [2],
        exchange_type: ['-1'],
      });
      return answer(
        client,
        reply('MarginDetailRequest', { availFund: client.funds, utilizedFund: client.marginUsed }),
      );
    },
  };

  const sessionToken: Handler = (request) => {
    const body = request.json();
    checkFields(body, { username: isFilled, password: isFilled, validFor: ['10d'] });
    // The login form's username and password are matched against the client's market key and
    // market secret.
    const client = exchange.find('Greek', {
      MarketApiKey: String(body.username),
      MarketSecretKey: String(body.password),
    });
    // A failed login comes with the HTTP status of a success.
    refuseUnless(client, 'Invalid username or password', 200);
    // Later calls send this token in the `authorization` header, where `account` looks it up.
    return json({ sessionToken: exchange.login(client).token });
  };

  // The token route stands outside '/server', as it is the one call made before there is a
  // session.
  return serviceOf(
    'greek',
    { 'POST /tokens/auth/greek/sessiontoken': sessionToken, ...callsBelow('/server', serverCalls) },
    refuse,
  );
};
