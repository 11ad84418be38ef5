import type { QueryClient } from '@tanstack/react-query';
import {
  closingSide,
  isAllLeaving,
  quantityOnItsWay,
  quantityOwed,
  sideOrdersOf,
} from '../../execution/underway';
import type { BrokerAccount, PositionsStoryRow } from '../../model';

/**
 * The position as a level sees it while exits are closing a part of it; nothing while they are closing all of it. A
 * level that only closes sees the whole position, so that its exit replaces those exits if they fail. A level that also
 * opens sees only the rest.
 */
export const withoutLeaving = (
  { cache, primary }: { cache: QueryClient; primary: BrokerAccount },
  row: PositionsStoryRow,
  onlyCloses: boolean,
): PositionsStoryRow | undefined => {
  const { tradingSymbol, netQuantity } = row;
  const side = closingSide(row);
  const owed = quantityOwed(cache, primary.id, tradingSymbol);
  // An exit that rests at the broker may never fill.
  const resting = onlyCloses ? sideOrdersOf(cache, primary.id, tradingSymbol, side).restingExits : 0;
  if (isAllLeaving(cache, primary.id, row) || owed - resting >= Math.abs(netQuantity)) return undefined;
  if (onlyCloses) return row;
  const onItsWay = quantityOnItsWay(cache, primary.id, tradingSymbol, side);
  const leaving = Math.max(onItsWay, owed);
  return { ...row, netQuantity: netQuantity + (netQuantity < 0 ? leaving : -leaving) };
};
