import dayjs from 'dayjs';
import type { Order, Trade, TradingAccount } from '../exchange/tradingAccount';
import {
  type Answer,
  checkFields,
  type Handler,
  isFilled,
  isNumberText,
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
  optionSegment,
  orderTerms,
  pendingQuantity,
  positionFigures,
  type World,
} from './broker';

const success = (data: unknown): Answer => json({ status: 'successful', data });

const refuse = (message: string, status = 400): Answer =>
  json({ status: 'unsuccessful', message, data: { error: message, error_text: message } }, status);

const time = (value: number): string => dayjs(value).format('DD-MM-YYYY HH:mm:ss');

const statuses: Record<Order['status'], string> = {
  waiting: 'Pending',
  open: 'Pending',
  replaced: 'Pending',
  filled: 'Execute',
  cancelled: 'Cancel',
  rejected: 'Reject',
};

/** One row of the order book, which the order stream sends as well. */
export const multiTradeOrder = (account: TradingAccount, order: Order) => ({
  order_id: order.id,
  parent_order_id: order.id,
  exchange_order_id: order.status === 'rejected' ? '' : `1${order.id}`,
  userid: account.clientCode,
  exchange: optionSegment(order.contract),
  instrument_token: String(order.contract.ids.multitrade),
  tradingsymbol: order.contract.symbols.multitrade,
  transaction_type: order.side,
  order_type: order.limitPrice > 0 ? 'LIMIT' : 'MARKET',
  product: 'CNC',
  validity: 'DAY',
  quantity: String(order.quantity),
  filled_quantity: String(order.filledQuantity),
  pending_quantity: String(pendingQuantity(order)),
  disclosed_quantity: '0',
  price: order.limitPrice.toFixed(2),
  trigger_price: order.triggerPrice.toFixed(2),
  average_price: order.averagePrice.toFixed(2),
  status: statuses[order.status],
  status_message: order.reason,
  order_timestamp: time(order.placedAt),
  tag: order.tag,
});

/** One row of the trade book, which the order stream sends as well. */
export const multiTradeTrade = ({ order, ...trade }: Trade) => ({
  trade_id: trade.id,
  order_id: order.id,
  Exchange: optionSegment(order.contract),
  exchange: optionSegment(order.contract),
  instrument_token: String(order.contract.ids.multitrade),
  tradingsymbol: order.contract.symbols.multitrade,
  transaction_type: order.side,
  product: 'CNC',
  quantity: String(trade.quantity),
  LastTradedQuantity: String(trade.quantity),
  average_price: trade.price.toFixed(2),
  fill_timestamp: time(trade.time),
  orderStatus: 'Execute',
  tag: order.tag,
});

const positionRows = (world: World, account: TradingAccount) =>
  account.readPositions().map((position) => {
    const { contract } = position;
    const figures = positionFigures(world, position);
    return {
      product: 'CNC',
      exchange: optionSegment(contract),
      symbol: contract.underlying.name,
      expiry_date: contract.expiryWord,
      option_type: contract.type,
      strike_price: contract.strike.toFixed(2),
      security_id: String(contract.ids.multitrade),
      buy_qty: String(figures.buyQuantity),
      buy_avg: figures.buyAverage.toFixed(2),
      buy_amount: figures.buyValue.toFixed(2),
      sell_qty: String(figures.sellQuantity),
      sell_avg: figures.sellAverage.toFixed(2),
      sell_amount: figures.sellValue.toFixed(2),
      net_qty: String(position.netQuantity),
      ltp: figures.lastPrice.toFixed(2),
      mtm: figures.profit.toFixed(2),
    };
  });

export const multiTrade = (world: World): Service => {
  const { exchange } = world;

  const checkVersion = (request: ServiceRequest) =>
    refuseUnless(request.header('api-version') === '3', 'Api-Version must be 3');

  const account = (request: ServiceRequest): TradingAccount => {
    checkVersion(request);
    const [key, token = ''] = request.header('authorization').split(':');
    const { account } = exchange.session('multitrade', token, 'Invalid session');
    refuseUnless(account.credentials.InteractiveApiKey === key, 'Invalid session', 401);
    return account;
  };

  const calls: Record<string, Handler> = {
    'POST /connect/login': (request) => {
      checkVersion(request);
      const form = request.form();
      checkFields(form, { api_key: isFilled, api_secrets: isFilled });
      const client = exchange.find('multitrade', {
        InteractiveApiKey: form.api_key ?? '',
        InteractiveSecretKey: form.api_secrets ?? '',
      });
      // A failed login comes with the HTTP status of a success.
      refuseUnless(client, 'Invalid api key or secret', 200);
      return success({ request_token: exchange.login(client).token });
    },
    'POST /orders/regular': (request) => {
      const client = account(request);
      const form = request.form();
      checkFields(form, {
        tradingsecurity: isNumberText,
        exchange: ['NSEFO', 'BSEFO'],
        transaction_type: ['BUY', 'SELL'],
        quantity: isNumberText,
        validity: ['DAY'],
        order_type: ['LIMIT', 'MARKET'],
        price: isNumberText,
        product: ['CNC'],
        tag: isTag,
        status: ['Executed'],
        userid: ['*****', client.clientCode],
      });
      const contract = contractById(world, 'multitrade', form.tradingsecurity, form.exchange);
      const order = client.place(orderTerms(form, contract));
      return success({ orderid: order.id });
    },
    'PUT /orders/regular/*': (request) => {
      const client = account(request);
      const form = request.form();
      checkFields(form, {
        order_type: ['LIMIT', 'MARKET'],
        quantity: isNumberText,
        price: isNumberText,
        validity: ['DAY'],
        trigger_price: ['0'],
      });
      const order = client.modify(request.parts[0]!, changedTerms(form));
      return success({ orderid: order.id });
    },
    'DELETE /orders/regular/*': (request) =>
      success({ orderid: account(request).cancel(request.parts[0]!).id }),
    'GET /orders': (request) => {
      const client = account(request);
      return success(client.ordersToday.map((order) => multiTradeOrder(client, order)));
    },
    'GET /trades': (request) => success(account(request).tradesToday.map(multiTradeTrade)),
    'GET /netposition': (request) => success(positionRows(world, account(request))),
    'GET /user/margins': (request) => {
      const { funds, marginUsed } = account(request);
      return success({
        DEPOSIT: {
          available: { cash: String(funds) },
          net: String(funds - marginUsed),
          utilized: { debits: String(marginUsed) },
        },
      });
    },
  };
  return serviceOf('multitrade', calls, refuse);
};
