import { setting } from '../../../model';
import { useUserSettings } from '../../../shell/account/page';
import { useOrderDelay } from '../usePause';
import { usePositionOrders } from '../usePositionOrders';
import { QuantityButtons } from './QuantityButtons';
import { useQuantityButtons } from './useQuantityButtons';
import type { PositionCellProps } from './whenSeen';

/** Closes a position, or a part of it. */
export const PositionActions = ({ data: { actions } }: PositionCellProps) => {
  const { data: settings } = useUserSettings();
  const { exit, isTrading } = usePositionOrders();
  const delay = useOrderDelay(`Exit ${actions.tradingSymbol}`);

  const press = (quantity: number) => {
    if (delay.begin()) exit(actions, quantity);
  };
  const buttons = useQuantityButtons(actions, press, {
    usual: setting(settings, 'isLotWisePositions') && isTrading,
    part: false,
    whole: delay.isPaused,
  });
  return <QuantityButtons action="Exit" buttons={buttons} />;
};
