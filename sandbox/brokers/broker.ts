import type { BrokersAlias } from '../../src/model';
import type { Exchange } from '../exchange/exchange';
import type { Order, OrderTerms, Position } from '../exchange/tradingAccount';
import type { Fields, Rule } from '../http/service';
import type { Contract } from '../market/contracts';
import type { Market } from '../market/market';
import type { Random } from '../random';
import { refuseUnless } from '../refusal';
import type { SignIns } from './signIn';

/** What the brokers' services stand on. */
export interface World {
  market: Market;
  exchange: Exchange;
  random: Random;
  signIns: SignIns;
  /** Ports of Greek's price and order sockets, under the names of its login. */
  greekPorts: { Apollo_Port: number; Iris_Port: number };
  /** Address of the sandbox's HTTP server. */
  url: string;
  /** Where the program's pages are served to a browser; the brokers' login pages lead back there. */
  webAddress: string;
}

/** The options of an exchange as Zerodha, Upstox, AngelOne and Kambala call them. */
export const optionExchange = (contract: Contract): string =>
  contract.underlying.exchange === 'NSE' ? 'NFO' : 'BFO';

/** The options of an exchange as XTS and MultiTrade call them. */
export const optionSegment = (contract: Contract): string => `${contract.underlying.exchange}FO`;

/** Whatever a broker calls a segment, it begins with the exchange's letter. Greek alone has numbers. */
const isIn = (segment: unknown, contract: Contract): boolean =>
  /^[n2]/i.test(String(segment)) === (contract.underlying.exchange === 'NSE');

/** The contract that a broker knows by an id; it must trade in the segment that the order names. */
export const contractById = (
  { market }: World,
  broker: BrokersAlias,
  id: unknown,
  segment: unknown,
): Contract => {
  const instrument = market.instrument(broker, String(id));
  refuseUnless(instrument && 'symbol' in instrument, `Instrument ${id} is not tradable`);
  refuseUnless(isIn(segment, instrument), `Instrument ${id} trades in another segment`);
  return instrument;
};

/** The contract that a broker knows by a symbol; it must trade in the segment that the order names. */
export const contractBySymbol = (
  { market }: World,
  broker: BrokersAlias,
  symbol: unknown,
  segment: unknown,
): Contract => {
  const contract = market.contract(String(symbol), broker);
  refuseUnless(contract, `Symbol ${symbol} is unknown`);
  refuseUnless(isIn(segment, contract), `Symbol ${symbol} trades in another segment`);
  return contract;
};

/** Every broker but Greek takes tags of up to 20 characters. */
export const isTag: Rule = (value) => typeof value === 'string' && value.length <= 20;

/** An order whose type and price have to agree; gives its limit, 0 for a market order. */
export const limitOf = (isLimit: boolean, price: unknown): number => {
  const limit = Number(price);
  refuseUnless(isLimit ? limit > 0 : limit === 0, `Price ${price} does not fit the order type`);
  return limit;
};

/** Terms that Zerodha, Upstox and MultiTrade name alike. */
export const changedTerms = (body: Fields): Pick<OrderTerms, 'quantity' | 'limitPrice'> => ({
  quantity: Number(body.quantity),
  limitPrice: limitOf(body.order_type === 'LIMIT', body.price),
});

export const orderTerms = (body: Fields, contract: Contract): OrderTerms => ({
  ...changedTerms(body),
  contract,
  side: body.transaction_type as OrderTerms['side'],
  triggerPrice: 0,
  tag: String(body.tag),
});

/** Most brokers' words for what has become of an order. */
export const orderStatuses: Record<Order['status'], string> = {
  waiting: 'trigger pending',
  open: 'open',
  replaced: 'open',
  filled: 'complete',
  cancelled: 'cancelled',
  rejected: 'rejected',
};

/** The units of an order that may still fill. */
export const pendingQuantity = (order: Order): number =>
  order.status === 'cancelled' || order.status === 'rejected' ? 0 : order.quantity - order.filledQuantity;

const average = (value: number, quantity: number): number =>
  quantity ? Math.round((value / quantity) * 10_000) / 10_000 : 0;

const rupees = (value: number): number => Math.round(value * 100) / 100;

interface PositionFigures {
  carriedBuyQuantity: number;
  carriedSellQuantity: number;
  carriedBuyValue: number;
  carriedSellValue: number;
  dayBuyValue: number;
  daySellValue: number;
  /** What was carried in and what was bought today, together. */
  buyQuantity: number;
  buyValue: number;
  buyAverage: number;
  sellQuantity: number;
  sellValue: number;
  sellAverage: number;
  lastPrice: number;
  /** The profit of the whole position, at the last price. */
  profit: number;
}

/** The position without what was carried into the day. */
export const tradedToday = (position: Position): Position => ({
  ...position,
  carriedQuantity: 0,
  netQuantity: position.buyQuantity - position.sellQuantity,
});

/** The sums from which every broker's positions book is made. */
export const positionFigures = (world: World, position: Position): PositionFigures => {
  const { carriedQuantity, carriedPrice } = position;
  const carriedBuyQuantity = Math.max(carriedQuantity, 0);
  const carriedSellQuantity = Math.max(-carriedQuantity, 0);
  const buyQuantity = carriedBuyQuantity + position.buyQuantity;
  const sellQuantity = carriedSellQuantity + position.sellQuantity;
  const buyValue = carriedBuyQuantity * carriedPrice + position.buyValue;
  const sellValue = carriedSellQuantity * carriedPrice + position.sellValue;
  const lastPrice = world.market.price(position.contract);
  return {
    carriedBuyQuantity,
    carriedSellQuantity,
    carriedBuyValue: rupees(carriedBuyQuantity * carriedPrice),
    carriedSellValue: rupees(carriedSellQuantity * carriedPrice),
    dayBuyValue: rupees(position.buyValue),
    daySellValue: rupees(position.sellValue),
    buyQuantity,
    buyValue: rupees(buyValue),
    buyAverage: average(buyValue, buyQuantity),
    sellQuantity,
    sellValue: rupees(sellValue),
    sellAverage: average(sellValue, sellQuantity),
    lastPrice,
    profit: rupees(sellValue - buyValue + position.netQuantity * lastPrice),
  };
};
