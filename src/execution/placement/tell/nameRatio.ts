import { enqueueSnackbar } from 'notistack';
import { readSymbol } from '../../../model';
import { orderLabel } from '../../accounts/orderLabel';
import type { OrderTicket } from '../../records';
import type { OrderDecision } from '../decide/decideOrders';

/** By strategy, then by account and underlying: what part of the first leg an account gets. */
const firstParts = new WeakMap<object, Map<string, number>>();

/** Names each account that gets more or less of this leg of a strategy than of the first one. */
export const nameRatio = (
  { smallestLegLots: strategy, tradingSymbol, orderQuantity }: OrderTicket,
  { legs = [] }: OrderDecision,
): void => {
  if (!strategy) return;
  const parts = firstParts.get(strategy) ?? new Map<string, number>();
  firstParts.set(strategy, parts);
  for (const { account, quantity } of legs) {
    const key = `${account.id} ${readSymbol(tradingSymbol).underlying}`;
    const part = quantity / orderQuantity;
    const first = parts.get(key) ?? part;
    parts.set(key, first);
    if (part === first) continue;
    const brokerId = orderLabel(account);
    const notice = `${brokerId} gets the legs in another ratio, by its multiplier or the quantity limit.`;
    enqueueSnackbar(notice, { variant: 'warning', brokerId });
  }
};
