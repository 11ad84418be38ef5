import { lazy } from 'react';

export { PaperLimitOrders } from './books/PaperLimitOrders';
export { StraddleTable } from './chain/StraddleTable';
export { StrangleTable } from './chain/StrangleTable';
export { TimeBasedExitAll } from './chain/TimeBasedExitAll';
export { useIsExitTriggred, useRaiseExitFlag } from './exitFlag';
export { focusCell } from './positions/focusCell';
export { SelectAutocomplete, type SelectOptions } from './positions/SelectAutocomplete';
export { PositionNetValue } from './positionValue/PositionNetValue';
export type { PositionValueType } from './positionValue/valueFigures';
export { QuantityField } from './quantity/QuantityField';
export { useQuantityLimit } from './quantity/useQuantityLimit';

/** These bring the data grids with them, so they are loaded when they first show. */
export const PositionsAccordions = lazy(async () => ({
  default: (await import('./positions/PositionsAccordions')).PositionsAccordions,
}));
export const OrderBook = lazy(async () => ({ default: (await import('./books/OrderBook')).OrderBook }));
export const TradeBook = lazy(async () => ({ default: (await import('./books/TradeBook')).TradeBook }));
