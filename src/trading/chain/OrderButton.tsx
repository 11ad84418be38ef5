import type { MouseEvent } from 'react';
import { useOrderStoreContext } from '../../model/page';
import { isRefusedQuantity } from '../quantity/isRefusedQuantity';
import { wasLeftEmpty } from '../quantity/leftEmpty';

interface OrderButtonProps {
  side: 'buy' | 'sell';
  /** What is traded, for those who cannot see the row. */
  option: string;
  /** A sale buys its hedge, too. */
  isHedged?: boolean;
  onPress: () => void;
}

/**
 * Left with the keyboard focus, the button would trade again at the next Enter or blank. What had the focus before
 * gives it up, so that a quantity typed last counts.
 */
export const keepFocusAway = (event: MouseEvent) => {
  event.preventDefault();
  (document.activeElement as HTMLElement | null)?.blur();
};

/** Sends an order at one press. */
export const OrderButton = ({ side, option, isHedged, onPress }: OrderButtonProps) => {
  const { orderQuantity } = useOrderStoreContext();
  const press = () => {
    if (!isRefusedQuantity(wasLeftEmpty() ? 0 : orderQuantity)) onPress();
  };
  return (
    <button
      type="button"
      tabIndex={-1}
      className={side}
      aria-label={`${side === 'buy' ? 'Buy' : 'Sell'} ${option}`}
      onMouseDown={keepFocusAway}
      onClick={press}
    >
      {side === 'buy' ? 'B' : isHedged ? 'S + B' : 'S'}
    </button>
  );
};
