import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import {
  atStrike,
  type BrokerAccount,
  type BrokersAlias,
  hedgeStrikeOf,
  type InstrumentId,
  InstrumentIntervals,
  type OptionType,
  optionSymbol,
  readSymbol,
  type Side,
  setting,
  type TradingSymbol,
  userSettingsKey,
} from '../../model';
import { createOrderPromises } from '../placement/createOrderPromises';
import { outcomeOfExit } from '../placement/underway/ordersOnTheirWay';
import type { FlowResult, OrderTicket } from '../records';
import { failureText } from '../ticket';
import { createHedges } from './createHedges';
import { decisionsMade, whileDeciding } from './decisions';
import { feedIdOf } from './feedId';
import { runLegs, type SetTimestamp } from './runExecutors';

/** What the flows take from the stores of the page. */
export interface OrderSurroundings {
  cache: QueryClient;
  setTimestamp: SetTimestamp;
  positionBroker?: BrokerAccount;
  /** Broker kind whose ids the strike map holds. */
  thirdPartyBroker: BrokersAlias;
  /** Strike and type ("24500CE") of the selected contract to its instrument id. */
  strikePriceMapper: ReadonlyMap<string, InstrumentId>;
  instrumentName: string;
  instrumentExpiry: string;
}

/** An option by its symbol, or one of the selected contract. */
export type NamedOption =
  { tradingSymbol: string } | { tradingSymbol?: undefined; strikePrice: number; type: OptionType };

type CustomOrder = NamedOption &
  Pick<
    OrderTicket,
    'smallestLegLots' | 'orderType' | 'limitPrice' | 'order_id' | 'logContext' | 'exitId' | 'priceRule'
  > & {
    quantity: number;
    /** Meant to close or reduce a position; a hedge never is. */
    isExit?: boolean;
  };

export type CustomSell = CustomOrder &
  Pick<OrderTicket, 'isForeseen'> & {
    /** What the quantity is multiplied by, for the sale and for its hedge. */
    multipliers?: { sell: number; buy: number };
    /** Buy the same option further out of the money as well. */
    isHedge?: boolean;
    /** In index points. */
    hedgeDistance: number;
    /** Place on the surroundings' `positionBroker` alone. */
    isSingleOrder?: boolean;
    /** The sell may go before its hedge, if the user has set it so. */
    isSellFirstCheck?: boolean;
  };

const symbolOf = (order: CustomOrder, page: OrderSurroundings): TradingSymbol => {
  if (order.tradingSymbol !== undefined) return order.tradingSymbol;
  const selected = { underlying: page.instrumentName, expiry: page.instrumentExpiry };
  return optionSymbol(selected, order.type, order.strikePrice);
};

/** The ticket of the order's option, or of its hedge. */
const ticketFor = async (
  order: CustomOrder & Pick<CustomSell, 'isSingleOrder'>,
  page: OrderSurroundings,
  orderSide: Side,
  tradingSymbol: TradingSymbol,
  orderQuantity: number,
): Promise<OrderTicket & { returnExecutors: true }> => {
  const { strike, type } = readSymbol(tradingSymbol);
  const mapped = order.tradingSymbol ? 0 : page.strikePriceMapper.get(`${strike}${type}`);
  return {
    queryClient: page.cache,
    positionBroker: page.positionBroker,
    instrumentID:
      mapped || (await whileDeciding(page.cache, feedIdOf(page.cache, tradingSymbol, page.thirdPartyBroker))),
    instrumentBroker: page.thirdPartyBroker,
    orderQuantity: Math.abs(orderQuantity),
    orderSide,
    isSingleOrder: order.isSingleOrder,
    orderType: order.orderType,
    limitPrice: order.limitPrice,
    order_id: order.order_id,
    smallestLegLots: order.smallestLegLots,
    tradingSymbol,
    logContext: order.logContext,
    exitId: order.exitId,
    priceRule: order.priceRule,
    returnExecutors: true,
  };
};

/** Single orders report their own failures; this is for whatever keeps an action from getting that far. */
const orNotice = async (
  side: Side,
  order: CustomOrder,
  place: () => Promise<FlowResult>,
): Promise<FlowResult> => {
  try {
    return await place();
  } catch (failure) {
    console.error(`Error placing ${side} order:`, failure);
    const tradingSymbol =
      order.tradingSymbol === undefined ? `${order.strikePrice} ${order.type}` : order.tradingSymbol;
    const reason = failure instanceof Error ? failure.message : String(failure);
    enqueueSnackbar(failureText({ orderSide: side, tradingSymbol }, reason), { variant: 'error' });
    return 'refused';
  }
};

/**
 * If a level also opens something, each account opens as much as its exit closes, as in a roll. The exit has been asked
 * for before that.
 */
const closedByLevel = async (
  { isExit, exitId }: CustomOrder,
  { cache }: OrderSurroundings,
): Promise<OrderTicket['matchedOn']> => {
  if (isExit || !exitId) return undefined;
  await whileDeciding(cache, decisionsMade(cache));
  return (accountId) => {
    const { closed, resting, leaving } = outcomeOfExit(cache, accountId, exitId);
    return closed + resting + leaving;
  };
};

/** Buys one option on every copying account. */
export const placeCustomBuy = (order: CustomOrder, page: OrderSurroundings): Promise<FlowResult> =>
  orNotice('BUY', order, async () => {
    const ticket = await ticketFor(order, page, 'BUY', symbolOf(order, page), order.quantity);
    const matchedOn = await closedByLevel(order, page);
    return runLegs({ ...page, buys: [createOrderPromises({ ...ticket, isExit: order.isExit, matchedOn })] });
  });

/** Converts a distance chosen for the selected underlying: the strikes of another lie closer, or further apart. */
const distanceFor = (underlying: string, chosen: number, { instrumentName }: OrderSurroundings): number => {
  const [own, selected] = [InstrumentIntervals[underlying], InstrumentIntervals[instrumentName]];
  if (underlying === instrumentName || !own || !selected) return chosen;
  return Math.round(chosen / selected) * own;
};

const hedgeOf = (sold: TradingSymbol, chosen: number, page: OrderSurroundings): TradingSymbol => {
  const settings = page.cache.getQueryData(userSettingsKey);
  const { underlying, type, strike } = readSymbol(sold);
  const distance = distanceFor(underlying, chosen, page);
  return atStrike(sold, hedgeStrikeOf({ settings, underlying, distance }, type!, strike));
};

/** Sells one option on every copying account, or on one alone, and buys its hedge where asked to. */
export const placeCustomSell = (order: CustomSell, page: OrderSurroundings): Promise<FlowResult> =>
  orNotice('SELL', order, async () => {
    const sold = symbolOf(order, page);
    const quantity = (side: 'buy' | 'sell') => order.quantity * (order.multipliers?.[side] || 1);
    const bought = order.isHedge && hedgeOf(sold, order.hedgeDistance, page);
    const hedge = bought && (await ticketFor(order, page, 'BUY', bought, quantity('buy')));
    const sell = await ticketFor(order, page, 'SELL', sold, quantity('sell'));
    const sale = createOrderPromises({ ...sell, isExit: order.isExit, isForeseen: order.isForeseen });

    const isSellFirst = setting(page.cache.getQueryData(userSettingsKey), 'isSellFirst');
    return runLegs({
      ...page,
      buys: hedge ? [createHedges(hedge, sale, sell.orderQuantity)] : [],
      sells: [sale],
      sellFirst: isSellFirst && order.isSellFirstCheck === true,
    });
  });
