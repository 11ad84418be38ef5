import type { BrokersAlias } from '../../src/model';
import type { Exchange } from '../exchange/exchange';
import type { Order, Position } from '../exchange/tradingAccount';
import type { Rule } from '../http/service';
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

/** The contract that a broker knows by an id; it must trade in the segment that the order names. */
export const contractById = (
  { market }: World,
  broker: BrokersAlias,
  id: unknown,
  exchange: Contract['underlying']['exchange'],
): Contract => {
  const instrument = market.instrument(broker, String(id));
  refuseUnless(instrument && 'symbol' in instrument, `Instrument ${id} is not tradable`);
  refuseUnless(instrument.underlying.exchange === exchange, `Instrument ${id} trades in another segment`);
  return instrument;
};

/** The contract that a broker writes so; it must trade in the segment that the order names. */
export const contractBySymbol = (
  { market }: World,
  broker: BrokersAlias,
  symbol: unknown,
  exchange: Contract['underlying']['exchange'],
): Contract => {
  const contract = market.contract(String(symbol), broker);
  refuseUnless(contract, `Symbol ${symbol} is unknown`);
  refuseUnless(contract.underlying.exchange === exchange, `Symbol ${symbol} trades in another segment`);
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

/** What is still to be filled. */
export const pendingQuantity = (order: Order): number =>
  order.status === 'cancelled' || order.status === 'rejected' ? 0 : order.quantity - order.filledQuantity;

const average = (value: number, quantity: number): number =>
  quantity ? Math.round((value / quantity) * 10_000) / 10_000 : 0;

const rupees = (value: number): number => Math.round(value * 100) / 100;

export interface PositionFigures {
  carriedBuyQuantity: number;
  carriedSellQuantity: number;
  carriedBuyValue: number;
  carriedSellValue: number;
  dayBuyValue: number;
  daySellValue: number;
  /** Carried in and bought today. */
  buyQuantity: number;
  buyValue: number;
  buyAverage: number;
  sellQuantity: number;
  sellValue: number;
  sellAverage: number;
  lastPrice: number;
  /** Of the whole position, at the last price. */
  profit: number;
}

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
