import { lazy } from 'react';

export { PaperLimitOrders } from './books/PaperLimitOrders';
export { keepFocusAway } from './chain/OrderButton';
export { StraddleTable } from './chain/StraddleTable';
export { StrangleTable } from './chain/StrangleTable';
export { PositionNetValue } from './positionValue/PositionNetValue';
export type { PositionValueType } from './positionValue/valueFigures';
export { isRefusedQuantity } from './quantity/isRefusedQuantity';
export { leaveEmpty, wasLeftEmpty } from './quantity/leftEmpty';
export { QuantityField } from './quantity/QuantityField';
export { useQuantityLimit } from './quantity/useQuantityLimit';
export { TimeBasedExitAll } from './timedExit/TimeBasedExitAll';

/** These three screens need the large grid library, so they are loaded when they first show. */
export const PositionsAccordions = lazy(async () => ({
  default: (await import('./positions/PositionsAccordions')).PositionsAccordions,
}));
export const OrderBook = lazy(async () => ({ default: (await import('./books/OrderBook')).OrderBook }));
export const TradeBook = lazy(async () => ({ default: (await import('./books/TradeBook')).TradeBook }));
export { selectWhenPutBack } from './positions/slTargetCell/levelCell';
export { isPriceText } from './positions/slTargetCell/slTargetLevels';
