import { setting } from '../../../model';
import type { OrderTicket } from '../../records';
import { upToLots } from '../../ticket';
import type { Copy } from './exitPlan';
import { netQuantity } from './orderLimits';
import type { OrderSnapshot } from './snapshot';

/** The units that an account will have sold of an option once all its orders have filled; below 0 where it is bought. */
const soldBy = (market: OrderSnapshot, accountId: number, tradingSymbol: string): number =>
  market.onItsWay(accountId, tradingSymbol, 'SELL') -
  market.onItsWay(accountId, tradingSymbol, 'BUY') -
  netQuantity(market, accountId, tradingSymbol);

/**
 * What an account gets of the new strike of a roll, or of a hedge: its copy in whole lots, but no less than it closes
 * or sells for that, up to its share rounded up. Rounding takes no sale beyond the account's share of all that the
 * primary will have sold there.
 */
export const movedLots = (
  ticket: OrderTicket,
  copied: number,
  { account, tradingSymbol, factor, quantity }: Copy & { tradingSymbol: string },
  market: OrderSnapshot,
  lotSize: number,
): number => {
  if (!ticket.matchedOn) return copied;
  const matched = upToLots(Math.min(ticket.matchedOn(account.id), quantity), lotSize);
  // Where the primary takes no orders, an account has nothing to catch up with.
  if (ticket.isPartOfRoll && matched > 0 && setting(market.settings, 'disable_primary')) return matched;
  const moved = Math.max(copied, matched);
  const isRoundedUp = moved - quantity >= 1;
  if (!isRoundedUp || ticket.orderSide === 'BUY' || !market.primary) return moved;
  const atPrimary = soldBy(market, market.primary.id, ticket.tradingSymbol) + ticket.orderQuantity;
  const room = upToLots(atPrimary * factor, lotSize) - soldBy(market, account.id, tradingSymbol);
  return moved > room ? moved - lotSize : moved;
};
