import { setting } from '../../../model';
import { useUserSettings } from '../../../shell/account/page';
import { usePause } from '../usePause';
import { usePositionOrders } from '../usePositionOrders';
import { QuantityButtons } from './QuantityButtons';
import { useQuantityButtons } from './useQuantityButtons';
import type { PositionCellProps } from './whenSeen';

/** Closes a position, or a part of it. */
export const PositionActions = ({ data: { actions } }: PositionCellProps) => {
  const { data: settings } = useUserSettings();
  const { exit, isTrading } = usePositionOrders();
  const pause = usePause(`Exit ${actions.tradingSymbol}`);

  const press = (quantity: number) => {
    if (pause.begin(setting(settings, 'order_action_cooldown'))) exit(actions, quantity);
  };
  const buttons = useQuantityButtons(actions, press, {
    usual: setting(settings, 'isLotWisePositions') && isTrading,
    part: false,
    whole: pause.isPaused,
  });
  return <QuantityButtons action="Exit" buttons={buttons} />;
};
