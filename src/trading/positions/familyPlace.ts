import type { QueryClient } from '@tanstack/react-query';
import { multiplierOf, symbolAtPrimary } from '../../execution';
import { isStopped, storyOfToday } from '../../execution/page';
import { quantityOnItsWay } from '../../execution/underway';
import {
  accountLabel,
  type BrokerAccount,
  netQuantityIn,
  type PositionsStoryRow,
  positionsStoryKey,
  readSymbol,
  setting,
  takesPart,
  userSettingsKey,
} from '../../model';
import type { FamilyPlace, Press, PressedOrder } from './decidePress';

/**
 * Units that a press can close at an account, with the orders on their way counted as filled: some accounts show fills
 * later than others. Exits on their way do not count if they may close everything.
 */
export const leftToClose = (
  cache: QueryClient,
  accountId: number,
  { tradingSymbol, side, held }: Press,
): number => {
  const onItsWay = (way: Press['side']) => quantityOnItsWay(cache, accountId, tradingSymbol, way);
  const opened = held + onItsWay(side === 'BUY' ? 'SELL' : 'BUY');
  const leaving = onItsWay(side);
  return leaving < opened ? opened - leaving : opened;
};

/** What a press can close at an account, by the rows of its story. */
const leftIn = (
  rows: readonly PositionsStoryRow[],
  cache: QueryClient,
  accountId: number,
  press: Press,
): number => {
  const net = netQuantityIn(rows, press.tradingSymbol);
  return leftToClose(cache, accountId, { ...press, held: Math.max(0, press.side === 'BUY' ? -net : net) });
};

/** Units that the primary has to close for a press on a family account's row; nothing while nobody knows. */
const heldByPrimary = (cache: QueryClient, primaryId: number, press: Press): number | undefined => {
  const rows = cache.getQueryData(positionsStoryKey(primaryId))?.data;
  if (!rows) return undefined;
  const held = leftIn(rows, cache, primaryId, press);
  // A primary that takes no orders need not hold what the other accounts hold.
  const isIdle = setting(cache.getQueryData(userSettingsKey), 'disable_primary');
  return isIdle && held === 0 ? undefined : held;
};

export const familyPlaceOf = (
  cache: QueryClient,
  account: BrokerAccount,
  primary: BrokerAccount,
  press: Press,
): FamilyPlace => {
  const tradingSymbol = symbolAtPrimary(account, press.tradingSymbol);
  const ofToday = storyOfToday(cache, account.id);
  return {
    terms: account,
    heldByPrimary: heldByPrimary(cache, primary.id, { ...press, tradingSymbol }),
    heldForCopies: ofToday && leftIn(ofToday, cache, account.id, press),
  };
};

/**
 * Why the family account on whose row the press was gets nothing of the order. An exit of the whole account first stops
 * it, and then switches it off.
 */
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
