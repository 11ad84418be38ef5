import dayjs from 'dayjs';
import type { Order, Trade, TradingAccount } from '../exchange/tradingAccount';
import {
  type Answer,
  callsBelow,
  checkFields,
  type Handler,
  isFilled,
  isNumber,
  json,
  type Service,
  type ServiceRequest,
  serviceOf,
} from '../http/service';
import { refuseUnless } from '../refusal';
import {
  changedTerms,
  contractById,
  isTag,
  optionExchange,
  orderStatuses,
  orderTerms,
  pendingQuantity,
  positionFigures,
  type World,
} from './broker';
import { loginPage } from './signIn';

const success = (data: unknown): Answer => json({ status: 'success', data });

const refuse = (message: string, status = 400): Answer =>
  json(
    { status: 'error', errors: [{ errorCode: status === 401 ? 'UDAPI100050' : 'UDAPI10000', message }] },
    status,
  );

const time = (value: number): string => dayjs(value).format('YYYY-MM-DD HH:mm:ss');

/** One row of the order book, which the portfolio stream sends as well. */
export const upstoxOrder = (account: TradingAccount, order: Order) => ({
  exchange: optionExchange(order.contract),
  product: 'D',
  price: order.limitPrice,
  quantity: order.quantity,
  status: orderStatuses[order.status],
  tag: order.tag || null,
  instrument_token: order.contract.ids.Upstox,
  placed_by: account.clientCode,
  tradingsymbol: order.contract.symbols.Upstox,
  trading_symbol: order.contract.symbols.Upstox,
  order_type: order.limitPrice > 0 ? 'LIMIT' : 'MARKET',
  validity: 'DAY',
  trigger_price: order.triggerPrice,
  disclosed_quantity: 0,
  transaction_type: order.side,
  average_price: order.averagePrice,
  filled_quantity: order.filledQuantity,
  pending_quantity: pendingQuantity(order),
  status_message: order.reason || null,
  exchange_order_id: order.status === 'rejected' ? null : `1${order.id}`,
  order_id: order.id,
  variety: 'SIMPLE',
  order_timestamp: time(order.placedAt),
  exchange_timestamp: time(order.changedAt),
  is_amo: false,
});

const tradeRow = ({ order, ...trade }: Trade) => ({
  exchange: optionExchange(order.contract),
  product: 'D',
  tradingsymbol: order.contract.symbols.Upstox,
  instrument_token: order.contract.ids.Upstox,
  order_type: order.limitPrice > 0 ? 'LIMIT' : 'MARKET',
  transaction_type: order.side,
  quantity: trade.quantity,
  exchange_order_id: `1${order.id}`,
  order_id: order.id,
  exchange_timestamp: time(trade.time),
  average_price: trade.price,
  trade_id: trade.id,
});

const positionRows = (world: World, account: TradingAccount) =>
  account.readPositions().map((position) => {
    const figures = positionFigures(world, position);
    return {
      exchange: optionExchange(position.contract),
      product: 'D',
      multiplier: 1,
      trading_symbol: position.contract.symbols.Upstox,
      tradingsymbol: position.contract.symbols.Upstox,
      instrument_token: position.contract.ids.Upstox,
      quantity: position.netQuantity,
      overnight_quantity: position.carriedQuantity,
      overnight_buy_quantity: figures.carriedBuyQuantity,
      overnight_sell_quantity: figures.carriedSellQuantity,
      overnight_buy_amount: figures.carriedBuyValue,
      overnight_sell_amount: figures.carriedSellValue,
      day_buy_quantity: position.buyQuantity,
      day_buy_value: figures.dayBuyValue,
      day_sell_quantity: position.sellQuantity,
      day_sell_value: figures.daySellValue,
      buy_price: figures.buyAverage,
      sell_price: figures.sellAverage,
      last_price: figures.lastPrice,
      value: figures.sellValue - figures.buyValue,
      pnl: figures.profit,
    };
  });

export const upstox = (world: World): Service => {
  const { exchange, signIns } = world;
  const returnAddress = `${world.webAddress}/upstox-redirect`;
  const account = (request: ServiceRequest): TradingAccount => {
    const [, token = ''] = request.header('authorization').match(/^Bearer (.+)$/) ?? [];
    return exchange.session('Upstox', token, 'Invalid token used to access API').account;
  };

  const page = loginPage(signIns, {
    broker: 'Upstox',
    client: (query) => {
      refuseUnless(query.get('response_type') === 'code', 'response_type must be code');
      refuseUnless(query.get('redirect_uri') === returnAddress, 'redirect_uri is not the registered one');
      return exchange.find('Upstox', { InteractiveApiKey: query.get('client_id') ?? '' });
    },
    returnAddress: (code, query) =>
      `${returnAddress}?${new URLSearchParams({ code, state: query.get('state') ?? '' })}`,
  });

  /** The address of a socket, good for the client who asks. */
  const socketAddress =
    (path: string): Handler =>
    (request) => {
      const { token } = exchange.openSession(account(request));
      return success({ authorizedRedirectUri: `${world.url.replace('http', 'ws')}${path}?code=${token}` });
    };

  /** The API with the high limits takes only single orders. */
  const orderCalls: Record<string, Handler> = {
    'POST /order/place': (request) => {
      const client = account(request);
      const body = request.json();
      checkFields(body, {
        quantity: isNumber,
        product: ['D'],
        validity: ['DAY'],
        price: isNumber,
        tag: isTag,
        instrument_token: isFilled,
        order_type: ['LIMIT', 'MARKET'],
        transaction_type: ['BUY', 'SELL'],
        disclosed_quantity: [0],
        trigger_price: [0],
        is_amo: [false],
      });
      // The id begins with the segment.
      const contract = contractById(world, 'Upstox', body.instrument_token, body.instrument_token);
      const order = client.place(orderTerms(body, contract));
      return success({ order_id: order.id });
    },
    'PUT /order/modify': (request) => {
      const client = account(request);
      const body = request.json();
      checkFields(body, {
        quantity: isNumber,
        validity: ['DAY'],
        price: isNumber,
        order_id: isFilled,
        order_type: ['LIMIT', 'MARKET'],
        trigger_price: [0],
      });
      const order = client.modify(String(body.order_id), changedTerms(body));
      return success({ order_id: order.id });
    },
    'DELETE /order/cancel': (request) =>
      success({ order_id: account(request).cancel(request.query.get('order_id') ?? '').id }),
  };

  const otherCalls: Record<string, Handler> = {
    'GET /login/authorization/dialog': page,
    'POST /login/authorization/dialog': page,
    'POST /login/authorization/token': (request) => {
      const form = request.form();
      checkFields(form, {
        code: isFilled,
        client_id: isFilled,
        client_secret: isFilled,
        redirect_uri: [returnAddress],
        grant_type: ['authorization_code'],
      });
      const client = signIns.redeem(
        'Upstox',
        form.code ?? '',
        ({ credentials }) =>
          credentials.InteractiveApiKey === form.client_id &&
          credentials.InteractiveSecretKey === form.client_secret,
      );
      refuseUnless(client, 'Invalid Auth code', 401);
      return json({ user_id: client.clientCode, access_token: exchange.login(client).token });
    },
    'DELETE /order/multi/cancel': (request) => {
      const cancelled = account(request).cancelAll();
      return json({
        status: 'success',
        data: { order_ids: cancelled.map((order) => order.id) },
        summary: { total: cancelled.length, success: cancelled.length, error: 0 },
      });
    },
    'GET /order/retrieve-all': (request) => {
      const client = account(request);
      return success(client.ordersToday.map((order) => upstoxOrder(client, order)));
    },
    'GET /order/trades/get-trades-for-day': (request) => success(account(request).tradesToday.map(tradeRow)),
    'GET /portfolio/short-term-positions': (request) => success(positionRows(world, account(request))),
    'GET /user/get-funds-and-margin': (request) => {
      const { funds, marginUsed } = account(request);
      return success({ equity: { used_margin: marginUsed, available_margin: funds - marginUsed } });
    },
  };

  return serviceOf(
    'upstox',
    {
      'GET /api/v3/feed/market-data-feed/authorize': socketAddress('/upstox-market'),
      'GET /api/v2/feed/portfolio-stream-feed/authorize': socketAddress('/upstox-orders'),
      ...callsBelow('/hft/v2', orderCalls),
      ...callsBelow('/api/v2', otherCalls),
    },
    refuse,
  );
};
