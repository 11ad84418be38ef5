import type { QueryClient } from '@tanstack/react-query';
import {
  type BrokerAccount,
  getInstrumentDetails,
  InstrumentIntervals,
  isPastTrading,
  netQuantityIn,
  PAPER_ACCOUNT_ID,
  readSymbol,
  setting,
} from '../../../model';
import type { OrderLeg, OrderTicket } from '../../records';
import { failureText, isExitByHand, isPricedByTrader, isStopLoss } from '../../ticket';
import { type OrderSnapshot, takeSnapshot } from './snapshot';

const MOST_PAPER_POSITIONS = 20;

/** Nobody has so many. Making the orders of a wrong number would hold up those of the other accounts. */
const MOST_SLICES = 10_000;

export const isTooLarge = (quantity: number, sliceSize: number): boolean =>
  sliceSize > 0 && quantity > MOST_SLICES * sliceSize;

/** What the limits and sizes of one ticket are. */
export interface Sizes {
  underlying: string;
  lotSize: number;
  /** Largest quantity of one order; 0 for no limit. */
  sliceSize: number;
  /** Largest net quantity of one option, for a factor of 1; 0 for no limit. */
  cap: number;
}

export const sizesOf = (
  { tradingSymbol }: Pick<OrderTicket, 'tradingSymbol'>,
  { settings, contracts }: OrderSnapshot,
): Sizes => {
  const { underlying, expiry } = readSymbol(tradingSymbol);
  const { LotSize, FreezeQty } = getInstrumentDetails(contracts, underlying, expiry);
  const lotsPerSlice = Math.floor(setting(settings, 'order_slice_lot') ?? 0);
  const ownCap =
    underlying === 'NIFTY'
      ? setting(settings, 'max_nifty_qty')
      : underlying === 'SENSEX' && setting(settings, 'max_sensex_qty');
  return {
    underlying,
    lotSize: LotSize,
    sliceSize: lotsPerSlice > 0 ? Math.min(FreezeQty, lotsPerSlice * LotSize) : FreezeQty,
    cap: ownCap || (setting(settings, 'max_common_qty') ?? 0),
  };
};

/** Why the strike lies too near the money for the user's own limit. An option that is held may always be traded. */
const strikeRefusal = (
  { tradingSymbol }: Pick<OrderTicket, 'tradingSymbol'>,
  market: OrderSnapshot,
  holders: (number | undefined)[],
): string | undefined => {
  if (holders.some((id) => id !== undefined && netQuantity(market, id, tradingSymbol) !== 0))
    return undefined;
  const steps = setting(market.settings, 'max_strike');
  const { underlying, type, strike } = readSymbol(tradingSymbol);
  const atmStrike = market.atmStrike(underlying);
  if (!atmStrike || steps === null) return undefined;

  const distance = steps * (InstrumentIntervals[underlying] ?? 0);
  const isTooNear = type === 'CE' ? strike < atmStrike + distance : strike > atmStrike - distance;
  if (!isTooNear) return undefined;
  const range = steps === 0 ? 'ATM' : `${steps > 0 ? 'OTM' : 'ITM'}${steps}`;
  return `Selected strike ${strike} exceeds your allowed max strike range ${range}`;
};

/**
 * Why the user's own strike limit would refuse one of several legs that belong together, in the words of its notice;
 * nothing when it lets all of them through. Who places them asks before he sends any.
 */
export const strikeLimitRefusal = (
  cache: QueryClient,
  legs: readonly Pick<OrderTicket, 'tradingSymbol' | 'isExit'>[],
): string | undefined => {
  const market = takeSnapshot(cache);
  const holder = market.isPaperMode ? PAPER_ACCOUNT_ID : market.primary?.id;
  const openings = legs.filter(({ isExit }) => !isExit);
  return openings.map((leg) => strikeRefusal(leg, market, [holder])).find(Boolean);
};

/** On paper an expired option stays open, and nobody can close it once it has no price any more. */
export const isStuckOnPaper = (market: OrderSnapshot, tradingSymbol: string): boolean => {
  if (!market.isPaperMode || !isPastTrading(market.contracts, tradingSymbol)) return false;
  const row = market.positions(PAPER_ACCOUNT_ID).find((each) => each.tradingSymbol === tradingSymbol);
  return row !== undefined && market.quote(row.marketFeedId || row.instrumentId) === 0;
};

/** The most that the fields allow, in percent. */
const MOST_PROTECTION = 50;

/** Why the ticket places nothing on any account. */
export const refusal = (
  ticket: OrderTicket,
  market: OrderSnapshot,
  { lotSize }: Sizes,
): string | undefined => {
  const { isPaperMode, primary } = market;
  if (isPaperMode && isStopLoss(ticket)) {
    return failureText(ticket, 'Paper trading has no stop-loss orders.');
  }
  // The exit of a level is repeated, and has a standing notice of its own.
  if (isExitByHand(ticket) && isStuckOnPaper(market, ticket.tradingSymbol)) {
    return failureText(ticket, 'The option has expired.');
  }
  if (Number.isNaN(ticket.orderQuantity)) return failureText(ticket, 'The quantity is unknown.');
  const { orderType, limitPrice = 0 } = ticket;
  const needsPrice = isStopLoss(ticket) || isPricedByTrader(ticket);
  if (Number.isNaN(limitPrice) || (needsPrice && limitPrice <= 0)) {
    return failureText(ticket, 'The price is unknown.');
  }
  if (orderType === 'Market Protection' && limitPrice > MOST_PROTECTION) {
    return failureText(ticket, `${limitPrice} % is too far from the market.`);
  }

  const holder = isPaperMode
    ? PAPER_ACCOUNT_ID
    : ticket.isSingleOrder
      ? ticket.positionBroker?.id
      : primary?.id;
  const open = market.positions(holder ?? PAPER_ACCOUNT_ID).filter((row) => row.netQuantity !== 0);
  const isOpen = open.some((row) => row.tradingSymbol === ticket.tradingSymbol);
  const isFull = () =>
    open.filter((row) => !isStuckOnPaper(market, row.tradingSymbol)).length >= MOST_PAPER_POSITIONS;
  if (isPaperMode && !isOpen && !ticket.isExit && isFull()) {
    return 'You can not open more than 20 open positions, please close some positions before placing new orders. or switch to live trading';
  }
  // An exit only closes, and what is foreseen has been allowed before the exit that it follows. A correction trades what the
  // account or the primary holds, by readings newer than the stories.
  const isAllowed = ticket.isExit || ticket.isForeseen || ticket.corrects;
  if (!isAllowed && !ticket.isThirdPartyOrder && !ticket.isExitSecondary) {
    const tooNear = strikeRefusal(ticket, market, isPaperMode ? [holder] : [holder, primary?.id]);
    if (tooNear) return tooNear;
  }
  return lotSize ? undefined : failureText(ticket, 'The lot size of this contract is unknown.');
};

export const netQuantity = (market: OrderSnapshot, accountId: number, tradingSymbol: string): number =>
  netQuantityIn(market.positions(accountId), tradingSymbol);

interface CappedOrder extends Pick<Sizes, 'cap' | 'lotSize'> {
  accountId: number;
  /** The option that the account trades. */
  tradingSymbol: string;
  quantity: number;
}

type CappedTicket = Pick<OrderTicket, 'orderSide' | 'corrects' | 'isExit' | 'isForeseen'>;

/** What counts towards the cap: what the account will hold once its orders have filled. An exit that fails is repeated. */
const netToCap = (
  { corrects, isExit, isForeseen }: CappedTicket,
  { accountId, tradingSymbol }: CappedOrder,
  market: OrderSnapshot,
): number => {
  if (corrects) return corrects.held;
  const net = netQuantity(market, accountId, tradingSymbol);
  // An exit opens nothing, and a sale that is foreseen is on its way itself.
  if (isExit || isForeseen) return net;
  return (
    net + market.onItsWay(accountId, tradingSymbol, 'BUY') - market.onItsWay(accountId, tradingSymbol, 'SELL')
  );
};

/**
 * What a cap leaves of a quantity. A quantity that is cut goes down to whole lots, so that rounding does not
 * lift it above the cap again.
 */
export const underCap = (ticket: CappedTicket, order: CappedOrder, market: OrderSnapshot): number => {
  const { quantity, cap, lotSize } = order;
  if (cap === 0) return quantity;
  const net = netToCap(ticket, order, market);
  const room = ticket.orderSide === 'BUY' ? cap - net : cap + net;
  return quantity <= room ? quantity : Math.max(0, Math.floor(room / lotSize) * lotSize);
};

/**
 * Why the user's own limits refuse several legs that are one trade, at the primary or at the account that alone takes them. A
 * quantity limit may cut all of them alike; it refuses what would bend their ratio.
 */
export const limitRefusal = (
  cache: QueryClient,
  legs: readonly Pick<OrderLeg, 'tradingSymbol' | 'action' | 'netQuantity' | 'isExit'>[],
  alone?: BrokerAccount,
): string | undefined => {
  const market = takeSnapshot(cache);
  const tooNear = strikeLimitRefusal(cache, legs);
  // What the primary holds limits no order that it does not take.
  if (tooNear || (!market.isPaperMode && !alone && setting(market.settings, 'disable_primary')))
    return tooNear;
  const accountId = market.isPaperMode ? PAPER_ACCOUNT_ID : ((alone ?? market.primary)?.id ?? 0);
  const shares = legs.map((leg) => {
    const { tradingSymbol, action: orderSide } = leg;
    const quantity = Math.abs(leg.netQuantity);
    const order = { ...sizesOf(leg, market), accountId, tradingSymbol, quantity };
    return underCap({ ...leg, orderSide }, order, market) / quantity;
  });
  const least = Math.min(...shares);
  const cut = legs[shares.indexOf(least)];
  if (!cut || (least > 0 && Math.max(...shares) === least)) return undefined;
  const { underlying, cap } = sizesOf(cut, market);
  return `${underlying} ${cap} Limit reached for ${cut.tradingSymbol}`;
};
