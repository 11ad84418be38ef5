import { getInstrumentDetails, InstrumentIntervals, PAPER_ACCOUNT_ID, setting } from '../../model';
import type { OrderTicket } from '../records';
import type { OrderSnapshot } from './snapshot';
import { failureText, isStopLoss } from './ticket';

const MOST_PAPER_POSITIONS = 20;

/** What the limits and sizes of one ticket are. */
export interface Sizes {
  underlying: string;
  lotSize: number;
  /** Largest quantity of one order; 0 for no limit. */
  sliceSize: number;
  /** Largest net quantity of one option, for a factor of 1; 0 for no limit. */
  cap: number;
}

export const sizesOf = (ticket: OrderTicket, { settings, contracts }: OrderSnapshot): Sizes => {
  const [underlying = '', expiry] = ticket.tradingSymbol.split(' ');
  const { LotSize, FreezeQty } = getInstrumentDetails(contracts, ticket.instrumentName, expiry);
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

/** Why the strike lies too near the money for the user's own limit. */
const strikeRefusal = (ticket: OrderTicket, market: OrderSnapshot): string | undefined => {
  const steps = setting(market.settings, 'max_strike');
  const [underlying = '', , type, strike] = ticket.tradingSymbol.split(' ');
  const atmStrike = market.atmStrike(underlying);
  if (!atmStrike || steps === null) return undefined;

  const distance = steps * (InstrumentIntervals[underlying] ?? 0);
  const isTooNear =
    type === 'CE' ? Number(strike) < atmStrike + distance : Number(strike) > atmStrike - distance;
  if (!isTooNear) return undefined;
  const range = steps === 0 ? 'ATM' : `${steps > 0 ? 'OTM' : 'ITM'}${steps}`;
  return `Selected strike ${ticket.strikePrice} exceeds your allowed max strike range ${range}`;
};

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
  if (Number.isNaN(ticket.orderQuantity)) return failureText(ticket, 'The quantity is unknown.');
  if (Number.isNaN(ticket.limitPrice) || (isStopLoss(ticket) && !ticket.limitPrice)) {
    return failureText(ticket, 'The price is unknown.');
  }

  const holder = isPaperMode
    ? PAPER_ACCOUNT_ID
    : ticket.isSingleOrder
      ? ticket.positionBroker?.id
      : primary?.id;
  const open = market.positions(holder ?? PAPER_ACCOUNT_ID).filter((row) => row.netQuantity !== 0);
  const isOpen = open.some((row) => row.tradingSymbol === ticket.tradingSymbol);
  if (isPaperMode && !isOpen && open.length >= MOST_PAPER_POSITIONS) {
    return 'You can not open more than 20 open positions, please close some positions before placing new orders. or switch to live trading';
  }
  const isPrimarys = !isPaperMode && primary && netQuantity(market, primary.id, ticket.tradingSymbol) !== 0;
  // A correction trades only what the account or the primary holds, by readings that are newer than the stories.
  const isHeld = isOpen || isPrimarys || ticket.corrects;
  if (!isHeld && !ticket.isThirdPartyOrder && !ticket.isExitSecondary) {
    const tooNear = strikeRefusal(ticket, market);
    if (tooNear) return tooNear;
  }
  return lotSize ? undefined : failureText(ticket, 'The lot size of this contract is unknown.');
};

export const netQuantity = (market: OrderSnapshot, accountId: number, tradingSymbol: string): number =>
  market.positions(accountId).find((row) => row.tradingSymbol === tradingSymbol)?.netQuantity ?? 0;

/**
 * What a cap leaves of a quantity. A quantity that is cut goes down to whole lots, so that rounding does not
 * lift it above the cap again.
 */
export const underCap = (
  { orderSide }: OrderTicket,
  quantity: number,
  cap: number,
  net: number,
  lotSize: number,
): number => {
  const room = orderSide === 'BUY' ? cap - net : cap + net;
  return cap === 0 || quantity <= room ? quantity : Math.max(0, Math.floor(room / lotSize) * lotSize);
};
