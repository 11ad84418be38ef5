/*
 * Plays the Kambala broker: a login page hands out a code, the code and a checksum buy an access
 * token, and the token opens the calls that trade and read books. Those calls start in `open`,
 * which finds the session's account and insists that the body names the same client. They then act
 * on the `TradingAccount` and answer in the broker's field names, with numbers written as text.
 * `kambalaOrder` and `kambalaFill` shape the rows of the order and trade books, and
 * `redeemKambalaCode` ties a login code to its client.
 */
import { createHash } from 'node:crypto';
import dayjs from 'dayjs';
import { now } from '../../src/model';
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
  parseFields,
  type Rule,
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
  optionExchange,
  pendingQuantity,
  positionFigures,
  type World,
} from './broker';
import { loginPage } from './signIn';

/**
 * `fields` is spread last, so a caller could replace the time or `stat`. `time` is defined further
 * down, which works because it is read only when a request is answered.
 */
const success = (fields: Fields): Answer => json({ request_time: time(now()), stat: 'Ok', ...fields });

/** Most refusals come with the HTTP status of a success. */
const refuse = (emsg: string, status = 200): Answer => json({ stat: 'Not_Ok', emsg }, status);

/**
 * The clock comes before the date here, while `exch_tm` and `fltm` put the date first; a reader of
 * the rows has to parse the two forms apart.
 */
const time = (value: number): string => dayjs(value).format('HH:mm:ss DD-MM-YYYY');

/**
 * A replaced order is reported as plain 'OPEN', so the change shows only in its price and
 * quantity.
 */
const statuses: Record<Order['status'], string> = {
  waiting: 'TRIGGER_PENDING',
  open: 'OPEN',
  replaced: 'OPEN',
  filled: 'COMPLETE',
  cancelled: 'CANCELED',
  rejected: 'REJECTED',
};

/**
 * Fields that order and position rows share. They are spread first in both, so the row's own
 * fields win if a name occurs twice.
 */
const contractFields = (account: TradingAccount, contract: Contract) => ({
  uid: account.clientCode,
  actid: account.clientCode,
  exch: optionExchange(contract),
  tsym: contract.symbols.Kambala,
  token: String(contract.ids.Kambala),
  symname: contract.underlying.name,
  instname: 'OPTIDX',
  dname: contract.symbol,
  prd: 'M',
  s_prdt_ali: 'NRML',
  pp: '2',
  ls: String(contract.underlying.lotSize),
  ti: '0.05',
  mult: '1',
  prcftr: '1.000000',
});

/** One row of the order book, which the order stream sends as well. */
export const kambalaOrder = (account: TradingAccount, order: Order) => ({
  ...contractFields(account, order.contract),
  stat: 'Ok',
  norenordno: order.id,
  prctyp: order.limitPrice > 0 ? 'LMT' : 'MKT',
  ret: order.isImmediate ? 'IOC' : 'DAY',
  trantype: order.side[0],
  qty: String(order.quantity),
  prc: order.limitPrice.toFixed(2),
  rprc: order.triggerPrice.toFixed(2),
  avgprc: order.averagePrice.toFixed(2),
  fillshares: String(order.filledQuantity),
  pending_quantity: String(pendingQuantity(order)),
  dscqty: '0',
  status: statuses[order.status],
  st_intrn: statuses[order.status],
  rejreason: order.reason,
  remarks: order.tag,
  norentm: time(order.placedAt),
  exch_tm: dayjs(order.changedAt).format('DD-MM-YYYY HH:mm:ss'),
});

/** A fill as the trade book has it; the order stream adds it to the order's own fields. */
export const kambalaFill = (trade: Trade) => ({
  flid: trade.id,
  flqty: String(trade.quantity),
  flprc: trade.price.toFixed(2),
  fltm: dayjs(trade.time).format('DD-MM-YYYY HH:mm:ss'),
});

const positionRows = (world: World, account: TradingAccount) =>
  account.readPositions().map((position) => {
    // `netQuantity` is signed: above zero the net average price is the buying average, below zero
    // the selling average, and for a closed position 0.00.
    const { contract, netQuantity } = position;
    const figures = positionFigures(world, position);
    // Returns 0.00 for a side with no trades, where the division would give NaN. A value of 250
    // over 100 units gives 2.50.
    const average = (value: number, quantity: number) => (quantity ? value / quantity : 0).toFixed(2);
    // Day, carried-over and total figures stand side by side: the `day` fields come from the
    // position's own quantities and the day values, the `cf` fields from what was carried in, and
    // the `tot` fields from the overall values.
    return {
      ...contractFields(account, contract),
      stat: 'Ok',
      daybuyqty: String(position.buyQuantity),
      daysellqty: String(position.sellQuantity),
      daybuyamt: figures.dayBuyValue.toFixed(2),
      daysellamt: figures.daySellValue.toFixed(2),
      daybuyavgprc: average(figures.dayBuyValue, position.buyQuantity),
      daysellavgprc: average(figures.daySellValue, position.sellQuantity),
      cfbuyqty: String(figures.carriedBuyQuantity),
      cfsellqty: String(figures.carriedSellQuantity),
      cfbuyamt: figures.carriedBuyValue.toFixed(2),
      cfsellamt: figures.carriedSellValue.toFixed(2),
      totbuyamt: figures.buyValue.toFixed(2),
      totsellamt: figures.sellValue.toFixed(2),
      totbuyavgprc: figures.buyAverage.toFixed(2),
      totsellavgprc: figures.sellAverage.toFixed(2),
      netqty: String(netQuantity),
      netavgprc: (netQuantity > 0 ? figures.buyAverage : netQuantity < 0 ? figures.sellAverage : 0).toFixed(
        2,
      ),
      lp: figures.lastPrice.toFixed(2),
    };
  });

/** The body is the text "jData=" and a record of JSON, which is not encoded further. */
const bodyOf = (request: ServiceRequest): Fields => {
  // Checked before the slice below, which would otherwise cut six characters off any text.
  refuseUnless(request.text.startsWith('jData='), 'jData is missing');
  return parseFields(request.text.slice('jData='.length));
};

/**
 * Keeps no state of its own: sessions and orders live in the exchange and login codes in
 * `signIns`, both taken from the world.
 */
export const kambala = (world: World): Service => {
  const { exchange, signIns } = world;

  /** The session's client and the body, which must name the same client. */
  const open = (request: ServiceRequest, rules: Record<string, Rule>): [TradingAccount, Fields] => {
    // Even though the body holds JSON, it must be announced as plain text; anything else gets 415,
    // not the usual 200 of a refusal.
    refuseUnless(
      request.header('content-type').startsWith('text/plain'),
      'Content-Type must be text/plain',
      415,
    );
    // A header that lacks the form "Bearer token" yields an empty token, so it goes to the same
    // session lookup as a wrong one.
    const [, token = ''] = request.header('authorization').match(/^Bearer (.+)$/) ?? [];
    const { account } = exchange.session('Kambala', token, 'Session Expired : Invalid Session Key');
    const body = bodyOf(request);
    // `uid` is checked on each call that goes through here; the caller's `rules` add what is
    // particular to it.
    checkFields(body, { uid: [account.clientCode], ...rules });
    return [account, body];
  };

  // One handler serves both showing the page and sending it in; it is registered below for GET and
  // for POST.
  const page = loginPage(signIns, {
    broker: 'Kambala',
    // A missing `client_id` is looked up as an empty text.
    client: (query) => exchange.find('Kambala', { interactiveUserId: query.get('client_id') ?? '' }),
    // The code travels in the address that the browser is sent back to, and from there the program
    // takes it to GenAcsTok.
    returnAddress: (code) => `${world.webAddress}/kambala-redirect?code=${code}`,
    needsOneTimeCode: true,
  });

  // The rules that placing and changing an order have in common. Quantities and prices must be
  // numbers written as text.
  const termFields = {
    actid: isFilled,
    exch: ['NFO', 'BFO'],
    tsym: isFilled,
    qty: isNumberText,
    prc: isNumberText,
    prd: ['M'],
    trantype: ['B', 'S'],
    prctyp: ['LMT', 'MKT'],
    ret: ['DAY', 'IOC'],
  };

  // Looks up by symbol and exchange together, so a symbol sent with the wrong `exch` does not name
  // a contract by itself.
  const contract = (body: Fields): Contract => contractBySymbol(world, 'Kambala', body.tsym, body.exch);

  const calls: Record<string, Handler> = {
    'POST /GenAcsTok': (request) => {
      // This call announces a form, yet its body is the same "jData=" text as elsewhere. It does
      // not use `open`, because there is no session to find yet.
      const isForm = request.header('content-type').startsWith('application/x-www-form-urlencoded');
      refuseUnless(isForm, 'Content-Type must be application/x-www-form-urlencoded', 415);
      const body = bodyOf(request);
      checkFields(body, { code: isFilled, checksum: isFilled });
      // The code is redeemed before the login, so a wrong code or checksum never starts a session.
      const account = redeemKambalaCode(world, String(body.code), String(body.checksum));
      const { token } = exchange.login(account);
      return success({ access_token: token, refresh_token: `refresh-${token}`, uid: account.clientCode });
    },
    'POST /PlaceOrder': (request) => {
      const [client, body] = open(request, { ...termFields, ordersource: ['WEB'], remarks: isTag });
      // A `ret` of 'IOC' makes the order immediate, and 'DAY' lets it rest. The trigger price is
      // fixed at 0, so no stop orders arise here.
      const order = client.place({
        contract: contract(body),
        side: body.trantype === 'B' ? 'BUY' : 'SELL',
        quantity: Number(body.qty),
        limitPrice: limitOf(body.prctyp === 'LMT', body.prc),
        triggerPrice: 0,
        isImmediate: body.ret === 'IOC',
        tag: String(body.remarks),
      });
      return success({ norenordno: order.id });
    },
    'POST /ModifyOrder': (request) => {
      const [client, body] = open(request, { ...termFields, norenordno: isFilled });
      // The stored contract is renamed to `own` because `contract` is the lookup above. A change
      // may alter only price and quantity: the body must lead to the very same contract object,
      // and its 'B' or 'S' must be the first letter of the order's side.
      const { contract: own, side } = client.order(String(body.norenordno));
      refuseUnless(
        own === contract(body) && side[0] === body.trantype,
        'The order is for another instrument or side',
      );
      const order = client.modify(String(body.norenordno), {
        quantity: Number(body.qty),
        limitPrice: limitOf(body.prctyp === 'LMT', body.prc),
      });
      // Changing and cancelling return the id as `result`, whereas placing returns it as
      // `norenordno`.
      return success({ result: order.id });
    },
    'POST /CancelOrder': (request) => {
      const [client, body] = open(request, { norenordno: isFilled });
      return success({ result: client.cancel(String(body.norenordno)).id });
    },
    'POST /OrderBook': (request) => {
      const [client] = open(request, {});
      // On success this is a bare array without `stat` around it, and an empty array when there
      // are no orders today.
      return json(client.ordersToday.map((order) => kambalaOrder(client, order)));
    },
    'POST /TradeBook': (request) => {
      const [client] = open(request, { actid: isFilled });
      // One row for each trade, not for each order: an order filled in two parts appears twice,
      // with the same order fields but a different `flid` and quantity.
      return json(
        client.tradesToday.map((trade) => ({ ...kambalaOrder(client, trade.order), ...kambalaFill(trade) })),
      );
    },
    'POST /PositionBook': (request) => {
      const [client] = open(request, { actid: isFilled });
      const rows = positionRows(world, client);
      // Unlike the other two books, an empty position book is a refusal, sent with status 200, so
      // a caller has to tell "no data" from a real failure by the text.
      return rows.length > 0 ? json(rows) : refuse('Error Occurred : 5 "no data"');
    },
    'POST /Limits': (request) => {
      const [{ funds, marginUsed }] = open(request, { actid: isFilled });
      return success({ cash: funds.toFixed(2), marginused: marginUsed.toFixed(2) });
    },
  };

  return serviceOf(
    'kambala',
    {
      'GET /OAuthlogin/authorize/oauth': page,
      'POST /OAuthlogin/authorize/oauth': page,
      ...callsBelow('/NorenWClientAPI', calls),
    },
    refuse,
  );
};

/** The client whose login page has handed out the code. */
export const redeemKambalaCode = ({ signIns }: World, code: string, checksum: string): TradingAccount => {
  // The callback receives the client that the code belongs to and decides whether the checksum
  // proves knowledge of that client's secret.
  const account = signIns.redeem('Kambala', code, ({ credentials }) => {
    // The parts are joined without separators in this order: user U1, secret S and code C give the
    // hash of "U1SC". The result is compared as lowercase hex, so a checksum in capitals does not
    // match.
    const proof = credentials.interactiveUserId + credentials.InteractiveSecretKey + code;
    return createHash('sha256').update(proof).digest('hex') === checksum;
  });
  // An unknown code and a wrong checksum get the same message, so the reply does not tell which of
  // them failed.
  refuseUnless(account, 'Invalid Input : Invalid Code or Checksum');
  return account;
};
