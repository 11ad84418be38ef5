import type { OrderLeg } from '../../execution';
import { readSymbol, type TradingSymbol } from '../../model';
import type { TableType } from '../records';

/** The two orders that move a position to another strike. The purchase goes first: it frees margin, or takes none. */
export const shiftLegs = (
  tableType: TableType,
  position: TradingSymbol,
  target: TradingSymbol,
  quantity: number,
): [buy: OrderLeg, sell: OrderLeg] => {
  const [bought, sold] = tableType === 'Sold' ? [position, target] : [target, position];
  return [
    { tradingSymbol: bought, action: 'BUY', netQuantity: quantity, isExit: tableType === 'Sold' },
    { tradingSymbol: sold, action: 'SELL', netQuantity: quantity, isExit: tableType !== 'Sold' },
  ];
};

export type ShiftDirection = 'Away' | 'Close';

/** Whether a strike lies further out of the money than the position, or nearer to it. */
export const directionOf = (position: TradingSymbol, target: TradingSymbol): ShiftDirection => {
  const { type, strike } = readSymbol(position);
  return readSymbol(target).strike > strike === (type === 'CE') ? 'Away' : 'Close';
};
