import type { QueryClient } from '@tanstack/react-query';
import { type PositionsStoryRow, positionsStoryKey, type Side } from '../../model';
import { quantityOnItsWay } from '../placement/underway/ordersOnTheirWay';
import type { Position } from './positionActions';

type SizeRow = <Row extends Position>(row: Row) => Row;

/**
 * Takes off a position what exits are closing at this moment, as a share of that would close it a second time. A
 * position that they close in full stays as it is, and the placement core says so. `withEntries` also counts what is
 * being opened: a size that is asked for twice is reached once.
 */
export const afterExits = (cache: QueryClient, accountId: number, withEntries = false): SizeRow => {
  const leavingOf = ({ tradingSymbol, netQuantity }: PositionsStoryRow) => {
    const onItsWay = (side: Side) => quantityOnItsWay(cache, accountId, tradingSymbol, side);
    const [opening, closing] = netQuantity < 0 ? (['SELL', 'BUY'] as const) : (['BUY', 'SELL'] as const);
    return onItsWay(closing) - (withEntries ? onItsWay(opening) : 0);
  };
  const story = cache.getQueryData(positionsStoryKey(accountId))?.data ?? [];
  const leaving = new Map(story.map((row) => [row.tradingSymbol, leavingOf(row)]));
  return (row) => {
    const left = Math.abs(row.netQuantity) - (leaving.get(row.tradingSymbol) ?? 0);
    return left > 0 ? { ...row, netQuantity: Math.sign(row.netQuantity) * left } : row;
  };
};
