import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import type { LogContext } from '../../gateway';
import {
  type BrokerAccount,
  type BrokersAlias,
  hedgeStrikeOf,
  type InstrumentId,
  isoToXtsTradingSymbolData,
  readSymbol,
  setting,
  userSettingsKey,
} from '../../model';
import { getExchangeId } from '../../model/page';
import { createOrderPromises } from '../placement/createOrderPromises';
import { outcomeOfExit } from '../placement/underway/ordersOnTheirWay';
import type { FlowResult, OrderTicket } from '../records';
import { failureText } from '../ticket';
import { decisionsMade, whileDeciding } from './decisions';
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

interface CustomOrder extends Pick<OrderTicket, 'smallestLegLots' | 'orderType'> {
  strikePrice: number | string;
  type: 'CE' | 'PE';
  /** Without it, or when it is empty, the option of the selected contract. */
  tradingSymbol?: string;
  quantity: number;
  limitPrice?: number;
  /** Paper order that this one replaces. */
  order_id?: number;
  logContext?: LogContext;
  /** Meant to close or reduce a position; a hedge never is. */
  isExit?: boolean;
}

export interface CustomSell extends CustomOrder, Pick<OrderTicket, 'isForeseen'> {
  /** Buy the same option further out of the money as well. */
  isHedge?: boolean;
  /** In index points. */
  hedgeDistance: number;
  /** Place on the surroundings' `positionBroker` alone. */
  isSingleOrder?: boolean;
  /** The sell may go before its hedge, if the user has set it so. */
  isSellFirstCheck?: boolean;
}

/** Underlying and expiry word of the order's contract. */
const contractOf = ({ tradingSymbol }: CustomOrder, page: OrderSurroundings): [string, string] => {
  const { underlying, expiry } = readSymbol(tradingSymbol ?? '');
  return underlying
    ? [underlying, expiry]
    : [page.instrumentName, isoToXtsTradingSymbolData(page.instrumentExpiry)];
};

/** The ticket of one option of the order's contract. */
const ticketFor = async (
  order: CustomOrder & Pick<CustomSell, 'isSingleOrder'>,
  page: OrderSurroundings,
  orderSide: 'BUY' | 'SELL',
  strikePrice: number,
  orderQuantity: number,
): Promise<OrderTicket & { returnExecutors: true }> => {
  const [instrumentName, expiry] = contractOf(order, page);
  const tradingSymbol = `${instrumentName} ${expiry} ${order.type} ${strikePrice}`;
  const mapped = order.tradingSymbol ? 0 : page.strikePriceMapper.get(`${strikePrice}${order.type}`);
  return {
    queryClient: page.cache,
    positionBroker: page.positionBroker,
    instrumentID:
      mapped || (await whileDeciding(page.cache, getExchangeId(tradingSymbol, page.thirdPartyBroker))) || 0,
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
    returnExecutors: true,
  };
};

/** Single orders report their own failures; this is for whatever keeps an action from getting that far. */
const orNotice = async (
  side: 'BUY' | 'SELL',
  order: CustomOrder,
  place: () => Promise<FlowResult>,
): Promise<FlowResult> => {
  try {
    return await place();
  } catch (failure) {
    console.error(`Error placing ${side} order:`, failure);
    const tradingSymbol = order.tradingSymbol || `${order.strikePrice} ${order.type}`;
    const reason = failure instanceof Error ? failure.message : String(failure);
    enqueueSnackbar(failureText({ orderSide: side, tradingSymbol }, reason), { variant: 'error' });
    return 'refused';
  }
};

/** What a level opens with its exit moves what the accounts hold, as a roll does. The exit has been asked for before it. */
const closedByLevel = async (
  { isExit, logContext }: CustomOrder,
  { cache }: OrderSurroundings,
): Promise<OrderTicket['closedOn']> => {
  const exitId = logContext?.exitId;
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
    const ticket = await ticketFor(order, page, 'BUY', Number(order.strikePrice), order.quantity);
    const closedOn = await closedByLevel(order, page);
    return runLegs({ ...page, buys: [createOrderPromises({ ...ticket, isExit: order.isExit, closedOn })] });
  });

const hedgeStrike = (order: CustomSell, page: OrderSurroundings): number => {
  const settings = page.cache.getQueryData(userSettingsKey);
  const [underlying] = contractOf(order, page);
  return hedgeStrikeOf(
    { settings, underlying, distance: order.hedgeDistance },
    order.type,
    Number(order.strikePrice),
  );
};

/** Sells one option on every copying account, or on one alone, and buys its hedge where asked to. */
export const placeCustomSell = (order: CustomSell, page: OrderSurroundings): Promise<FlowResult> =>
  orNotice('SELL', order, async () => {
    const { sell_multiplier, buy_multiplier } = order.logContext ?? {};
    const strike = Number(order.strikePrice);
    const quantity = (multiplier: unknown) => order.quantity * (Number(multiplier) || 1);
    const hedge =
      order.isHedge &&
      (await ticketFor(order, page, 'BUY', hedgeStrike(order, page), quantity(buy_multiplier)));
    const sell = await ticketFor(order, page, 'SELL', strike, quantity(sell_multiplier));

    const isSellFirst = setting(page.cache.getQueryData(userSettingsKey), 'isSellFirst');
    return runLegs({
      ...page,
      buys: hedge ? [createOrderPromises(hedge)] : [],
      sells: [createOrderPromises({ ...sell, isExit: order.isExit, isForeseen: order.isForeseen })],
      sellFirst: isSellFirst && order.isSellFirstCheck === true,
    });
  });
