import { createHash } from 'node:crypto';
import dayjs from 'dayjs';
import type { Session } from '../exchange/exchange';
import type { Order, Trade, TradingAccount } from '../exchange/tradingAccount';
import {
  type Answer,
  callsBelow,
  checkFields,
  type Fields,
  type Handler,
  isFilled,
  isNumberText,
  json,
  type Rule,
  type Service,
  type ServiceRequest,
  serviceOf,
} from '../http/service';
import { refuseUnless } from '../refusal';
import {
  changedTerms,
  contractBySymbol,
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
    {
      status: 'error',
      message,
      error_type: status === 403 ? 'TokenException' : 'InputException',
      data: null,
    },
    status,
  );

const time = (value: number): string => dayjs(value).format('YYYY-MM-DD HH:mm:ss');

/** One row of the order book, which the ticker sends as well. */
export const zerodhaOrder = (account: TradingAccount, order: Order) => ({
  placed_by: account.clientCode,
  order_id: order.id,
  exchange_order_id: order.status === 'rejected' ? null : `1${order.id}`,
  status: orderStatuses[order.status].toUpperCase(),
  status_message: order.reason || null,
  order_timestamp: time(order.placedAt),
  exchange_update_timestamp: time(order.changedAt),
  variety: 'regular',
  exchange: optionExchange(order.contract),
  tradingsymbol: order.contract.symbols.Zerodha,
  instrument_token: order.contract.ids.Zerodha,
  order_type: order.limitPrice > 0 ? 'LIMIT' : 'MARKET',
  transaction_type: order.side,
  validity: 'DAY',
  product: 'NRML',
  quantity: order.quantity,
  disclosed_quantity: 0,
  price: order.limitPrice,
  trigger_price: order.triggerPrice,
  average_price: order.averagePrice,
  filled_quantity: order.filledQuantity,
  pending_quantity: pendingQuantity(order),
  cancelled_quantity: order.status === 'cancelled' ? order.quantity - order.filledQuantity : 0,
  tag: order.tag || null,
});

const tradeRow = ({ order, ...trade }: Trade) => ({
  trade_id: trade.id,
  order_id: order.id,
  exchange_order_id: `1${order.id}`,
  exchange: optionExchange(order.contract),
  tradingsymbol: order.contract.symbols.Zerodha,
  instrument_token: order.contract.ids.Zerodha,
  product: 'NRML',
  average_price: trade.price,
  quantity: trade.quantity,
  fill_timestamp: time(trade.time),
  exchange_timestamp: time(trade.time),
  transaction_type: order.side,
});

const positionRows = (world: World, account: TradingAccount) =>
  account.readPositions().map((position) => {
    const figures = positionFigures(world, position);
    const { contract, netQuantity } = position;
    const dayAverage = (value: number, quantity: number) => (quantity ? value / quantity : 0);
    return {
      tradingsymbol: contract.symbols.Zerodha,
      exchange: optionExchange(contract),
      instrument_token: contract.ids.Zerodha,
      product: 'NRML',
      quantity: netQuantity,
      overnight_quantity: position.carriedQuantity,
      multiplier: 1,
      average_price: netQuantity > 0 ? figures.buyAverage : netQuantity < 0 ? figures.sellAverage : 0,
      close_price: 0,
      last_price: figures.lastPrice,
      value: figures.sellValue - figures.buyValue,
      pnl: figures.profit,
      m2m: figures.profit,
      unrealised: figures.profit,
      realised: 0,
      buy_quantity: figures.buyQuantity,
      buy_price: figures.buyAverage,
      buy_value: figures.buyValue,
      buy_m2m: figures.buyValue,
      sell_quantity: figures.sellQuantity,
      sell_price: figures.sellAverage,
      sell_value: figures.sellValue,
      sell_m2m: figures.sellValue,
      day_buy_quantity: position.buyQuantity,
      day_buy_price: dayAverage(figures.dayBuyValue, position.buyQuantity),
      day_buy_value: figures.dayBuyValue,
      day_sell_quantity: position.sellQuantity,
      day_sell_price: dayAverage(figures.daySellValue, position.sellQuantity),
      day_sell_value: figures.daySellValue,
    };
  });

/** The client whose session an authorization of the form "token <api key>:<access token>" names. */
export const zerodhaSession = ({ exchange }: World, authorization: string): Session => {
  const [, key, token] = authorization.match(/^token ([^:]+):(.+)$/) ?? [];
  const message = 'Incorrect `api_key` or `access_token`.';
  const session = exchange.session('Zerodha', token ?? '', message, 403);
  refuseUnless(session.account.credentials.InteractiveApiKey === key, message, 403);
  return session;
};

/** Takes the request token of the login page, proven by the checksum over API key, token and API secret. */
export const openZerodhaSession = (
  { exchange, signIns }: World,
  { api_key = '', request_token = '', checksum = '' }: Record<string, string>,
) => {
  const account = signIns.redeem('Zerodha', request_token, ({ credentials }) => {
    const proof = createHash('sha256').update(api_key + request_token + credentials.InteractiveSecretKey);
    return credentials.InteractiveApiKey === api_key && proof.digest('hex') === checksum;
  });
  refuseUnless(account, 'Token is invalid or has expired.', 403);
  const { token } = exchange.login(account);
  return { user_id: account.clientCode, access_token: token, public_token: `public-${token}` };
};

/** A market order must say how far its price may slip. */
const protectionOf = (form: Fields): Record<string, Rule> =>
  form.order_type === 'MARKET' ? { market_protection: ['-1'] } : {};

export const zerodha = (world: World): Service => {
  const account = (request: ServiceRequest): TradingAccount => {
    refuseUnless(request.header('x-kite-version') === '3', 'X-Kite-Version must be 3');
    return zerodhaSession(world, request.header('authorization')).account;
  };

  const page = loginPage(world.signIns, {
    broker: 'Zerodha',
    client: (query) => {
      refuseUnless(query.get('v') === '3', 'v must be 3');
      return world.exchange.find('Zerodha', { InteractiveApiKey: query.get('api_key') ?? '' });
    },
    returnAddress: (code, query) => {
      const back = new URLSearchParams({ action: 'login', status: 'success', request_token: code });
      // What the program wants back comes as one more parameter, its name and value in one text.
      const [, name, value] = query.get('redirect_params')?.match(/^([^=]+)=(.*)$/s) ?? [];
      if (name) back.set(name, value ?? '');
      return `${world.webAddress}/zerodha-redirect?${back}`;
    },
  });

  const calls: Record<string, Handler> = {
    'GET /connect/login': page,
    'POST /connect/login': page,
    'POST /session/token': (request) => {
      const form = request.form();
      checkFields(form, { api_key: isFilled, request_token: isFilled, checksum: isFilled });
      return success(openZerodhaSession(world, form));
    },
    'POST /orders/regular': (request) => {
      const client = account(request);
      const form = request.form();
      checkFields(form, {
        tradingsymbol: isFilled,
        exchange: ['NFO', 'BFO'],
        transaction_type: ['BUY', 'SELL'],
        order_type: ['LIMIT', 'MARKET'],
        quantity: isNumberText,
        product: ['NRML'],
        validity: ['DAY'],
        price: isNumberText,
        tag: isTag,
        ...protectionOf(form),
      });
      const contract = contractBySymbol(world, 'Zerodha', form.tradingsymbol, form.exchange);
      const order = client.place(orderTerms(form, contract));
      return success({ order_id: order.id });
    },
    'PUT /orders/regular/*': (request) => {
      const client = account(request);
      const form = request.form();
      checkFields(form, {
        order_type: ['LIMIT', 'MARKET'],
        quantity: isNumberText,
        validity: ['DAY'],
        price: isNumberText,
        ...protectionOf(form),
      });
      const order = client.modify(request.parts[0]!, changedTerms(form));
      return success({ order_id: order.id });
    },
    'DELETE /orders/regular/*': (request) =>
      success({ order_id: account(request).cancel(request.parts[0]!).id }),
    'GET /orders': (request) => {
      const client = account(request);
      return success(client.ordersToday.map((order) => zerodhaOrder(client, order)));
    },
    'GET /trades': (request) => success(account(request).tradesToday.map(tradeRow)),
    'GET /portfolio/positions': (request) => {
      const rows = positionRows(world, account(request));
      return success({
        net: rows,
        day: rows.filter((row) => row.day_buy_quantity + row.day_sell_quantity > 0),
      });
    },
    'GET /user/margins': (request) => {
      const { funds, marginUsed } = account(request);
      return success({
        equity: {
          enabled: true,
          net: funds - marginUsed,
          available: { cash: funds, live_balance: funds - marginUsed },
          utilised: { debits: marginUsed },
        },
      });
    },
  };
  return serviceOf('zerodha', callsBelow('/kite', calls), refuse);
};
