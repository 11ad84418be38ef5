import type { OrderLeg } from '../../execution';
import { readSymbol, type TradingSymbol } from '../../model';
import type { TableType } from '../records';

const legOf = (tradingSymbol: TradingSymbol, action: OrderLeg['action'], netQuantity: number): OrderLeg => {
  const { type, strike } = readSymbol(tradingSymbol);
  return { tradingSymbol, strikePrice: strike, derivativeType: type!, netQuantity, action };
};

/** What moves a position to another strike. The purchase goes first: it frees margin, or takes none. */
export const shiftLegs = (
  tableType: TableType,
  position: TradingSymbol,
  target: TradingSymbol,
  quantity: number,
): [buy: OrderLeg, sell: OrderLeg] => {
  const [bought, sold] = tableType === 'Sold' ? [position, target] : [target, position];
  return [
    { ...legOf(bought, 'BUY', quantity), isExit: tableType === 'Sold' },
    { ...legOf(sold, 'SELL', quantity), isExit: tableType !== 'Sold' },
  ];
};

export type ShiftDirection = 'Away' | 'Close';

/** Whether a strike lies further out of the money than the position, or nearer to it. */
export const directionOf = (position: TradingSymbol, target: TradingSymbol): ShiftDirection => {
  const { type, strike } = readSymbol(position);
  return readSymbol(target).strike > strike === (type === 'CE') ? 'Away' : 'Close';
};
