import type { OrderLeg } from '../../execution';
import type { OptionType, TradingSymbol } from '../../model';
import type { TableType } from '../records';

/** The words of a symbol: "NIFTY 28AUG2025 CE 24500". */
export const optionOf = (tradingSymbol: TradingSymbol) => {
  const [underlying = '', expiry = '', type, strike = ''] = tradingSymbol.split(' ');
  return { underlying, expiry, type: type as OptionType, strike };
};

/** The same option at another strike. */
export const optionAt = (tradingSymbol: TradingSymbol, strike: number): TradingSymbol => {
  const { underlying, expiry, type } = optionOf(tradingSymbol);
  return `${underlying} ${expiry} ${type} ${strike}`;
};

const legOf = (tradingSymbol: TradingSymbol, action: OrderLeg['action'], netQuantity: number): OrderLeg => {
  const { type, strike } = optionOf(tradingSymbol);
  return { tradingSymbol, strikePrice: Number(strike), derivativeType: type, netQuantity, action };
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
  const { type, strike } = optionOf(position);
  return Number(optionOf(target).strike) > Number(strike) === (type === 'CE') ? 'Away' : 'Close';
};
