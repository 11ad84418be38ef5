import { setting } from '../../../app';
import { useUserSettings } from '../../../shell/account/page';
import { usePause } from '../usePause';
import { usePositionOrders } from '../usePositionOrders';
import { QuantityButtons } from './QuantityButtons';
import { useQuantityButtons } from './useQuantityButtons';
import type { PositionCellProps } from './whenSeen';

/** Closes a position, or a part of it. */
export const PositionActions = ({ data: { actions } }: PositionCellProps) => {
  const { data: settings } = useUserSettings();
  const { trade, isTrading } = usePositionOrders();
  const pause = usePause();

  const { tradingSymbol, netQuantity, tableType } = actions;
  const exit = (quantity: number) => {
    if (!pause.begin(setting(settings, 'order_action_cooldown'))) return;
    const message = `User Action Position Exit ${tableType}`;
    trade(tableType === 'Sold' ? 'BUY' : 'SELL', tradingSymbol, Math.min(quantity, netQuantity), message);
  };
  const buttons = useQuantityButtons(actions, exit, {
    usual: setting(settings, 'isLotWisePositions') && isTrading,
    part: false,
    whole: pause.isPaused,
  });
  return <QuantityButtons action="Exit" buttons={buttons} />;
};
