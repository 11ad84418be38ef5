import type { QueryClient } from '@tanstack/react-query';
import { multiplierOf, symbolAtPrimary } from '../../execution';
import { isStopped, quantityOnItsWay } from '../../execution/page';
import {
  accountLabel,
  type BrokerAccount,
  positionsStoryKey,
  readSymbol,
  setting,
  takesPart,
  userSettingsKey,
} from '../../model';
import type { FamilyPlace, Press, PressedOrder } from './decidePress';

/** What is left once the exits on their way have filled: one account shows it later than another. They may close it all. */
export const withoutLeaving = (
  cache: QueryClient,
  accountId: number,
  { tradingSymbol, side, held }: Press,
): number => {
  const leaving = quantityOnItsWay(cache, accountId, tradingSymbol, side);
  return leaving < held ? held - leaving : held;
};

/** What the primary has for a press on a family account's row to close; nothing while nobody knows. */
const heldByPrimary = (cache: QueryClient, primaryId: number, press: Press): number | undefined => {
  const { tradingSymbol, side } = press;
  const rows = cache.getQueryData(positionsStoryKey(primaryId))?.data;
  if (!rows) return undefined;
  const net = rows.find((row) => row.tradingSymbol === tradingSymbol)?.netQuantity ?? 0;
  // Its broker may be late to show what it has just opened.
  const opening = quantityOnItsWay(cache, primaryId, tradingSymbol, side === 'BUY' ? 'SELL' : 'BUY');
  const held = Math.max(0, side === 'BUY' ? -net : net) + opening;
  // One that takes no orders need not hold what the others do.
  const isIdle = setting(cache.getQueryData(userSettingsKey), 'disable_primary');
  return isIdle && held === 0 ? undefined : withoutLeaving(cache, primaryId, { ...press, held });
};

export const familyPlaceOf = (
  cache: QueryClient,
  account: BrokerAccount,
  primary: BrokerAccount,
  press: Press,
): FamilyPlace => {
  const tradingSymbol = symbolAtPrimary(account, press.tradingSymbol);
  return { terms: account, heldByPrimary: heldByPrimary(cache, primary.id, { ...press, tradingSymbol }) };
};

/** Why the family account on whose row it is would get nothing of an order. Its exit stops it, and then switches it off. */
export const whyLeftOut = (
  cache: QueryClient,
  account: BrokerAccount,
  { isExit, tradingSymbol }: PressedOrder,
): string | undefined => {
  const label = accountLabel(account);
  if (isStopped(cache, account.id)) return `${label} is being exited`;
  if (!takesPart(account)) return `${label} is switched off`;
  const isCopying = isExit || multiplierOf(account, readSymbol(tradingSymbol).underlying) > 0;
  return isCopying ? undefined : `${label} has no multiplier`;
};
