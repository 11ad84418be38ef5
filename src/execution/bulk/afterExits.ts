import type { QueryClient } from '@tanstack/react-query';
import { type PositionsStoryRow, positionsStoryKey } from '../../model';
import { quantityOnItsWay } from '../placement/underway/ordersOnTheirWay';
import type { Position } from './positionActions';

type SizeRow = <Row extends Position>(row: Row) => Row;

/**
 * Takes off a position what exits are closing at this moment: a share of that would close it a second time. One that they
 * close in full stays as it is, and the placement core says so.
 */
export const afterExits = (cache: QueryClient, accountId: number): SizeRow => {
  const leavingOf = ({ tradingSymbol, netQuantity }: PositionsStoryRow) =>
    quantityOnItsWay(cache, accountId, tradingSymbol, netQuantity < 0 ? 'BUY' : 'SELL');
  const story = cache.getQueryData(positionsStoryKey(accountId))?.data ?? [];
  const leaving = new Map(story.map((row) => [row.tradingSymbol, leavingOf(row)]));
  return (row) => {
    const left = Math.abs(row.netQuantity) - (leaving.get(row.tradingSymbol) ?? 0);
    return left > 0 ? { ...row, netQuantity: Math.sign(row.netQuantity) * left } : row;
  };
};
