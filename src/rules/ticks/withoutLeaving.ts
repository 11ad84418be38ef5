import type { QueryClient } from '@tanstack/react-query';
import { isAllLeaving, quantityOnItsWay } from '../../execution/page';
import type { BrokerAccount, PositionsStoryRow } from '../../model';

/**
 * The position as a level acts on it while exits are closing some of it; nothing while they are closing all. What only
 * closes asks for the whole, so that it stands in for those exits if they fail; what also opens is sized by the rest.
 */
export const withoutLeaving = (
  { cache, primary }: { cache: QueryClient; primary: BrokerAccount },
  row: PositionsStoryRow,
  onlyCloses: boolean,
): PositionsStoryRow | undefined => {
  if (isAllLeaving(cache, primary.id, row)) return undefined;
  if (onlyCloses) return row;
  const { tradingSymbol, netQuantity } = row;
  const leaving = quantityOnItsWay(cache, primary.id, tradingSymbol, netQuantity < 0 ? 'BUY' : 'SELL');
  return { ...row, netQuantity: netQuantity + (netQuantity < 0 ? leaving : -leaving) };
};
