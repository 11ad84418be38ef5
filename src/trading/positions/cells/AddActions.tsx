import { useQueryClient } from '@tanstack/react-query';
import { findNearestMultiple, setting } from '../../../model';
import { useIsExitTriggred } from '../../../rules/page';
import { usePositionOrders } from '../usePositionOrders';
import { QuantityButtons } from './QuantityButtons';
import { shares, useUsualQuantity } from './useQuantityButtons';
import type { PositionCellProps } from './whenSeen';

/** Makes a position larger at its own strike. */
export const AddActions = ({ data: { actions } }: PositionCellProps) => {
  const cache = useQueryClient();
  const { data: isExitTriggred = false } = useIsExitTriggred();
  const { trade } = usePositionOrders();
  const { tradingSymbol, netQuantity, tableType } = actions;
  const { usual, LotSize, FreezeQty, settings } = useUsualQuantity(tradingSymbol);

  const add = (quantity: number) => {
    const message = `User Action Position Add ${tableType}`;
    const isHedge = setting(settings, 'hedge_on_position_add');
    trade(tableType === 'Sold' ? 'SELL' : 'BUY', tradingSymbol, quantity, message, { isHedge });
  };
  const others = setting(settings, 'isLotWiseAdd')
    ? [FreezeQty, FreezeQty / 2, LotSize].map((units) => {
        const quantity = findNearestMultiple(cache, units, LotSize);
        return { label: quantity, quantity };
      })
    : shares.map(({ label, fraction }) => ({ label, quantity: netQuantity * fraction }));
  const buttons = [{ label: usual, quantity: usual }, ...others].map(({ label, quantity }) => ({
    label,
    isDisabled: isExitTriggred,
    onPress: () => add(quantity),
  }));
  return <QuantityButtons action="Add" buttons={buttons} />;
};
