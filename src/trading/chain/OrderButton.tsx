import type { MouseEvent } from 'react';
import { useOrderStoreContext } from '../../model/page';
import { isRefusedQuantity } from '../quantity/isRefusedQuantity';
import { wasLeftEmpty } from '../quantity/leftEmpty';

interface OrderButtonProps {
  side: 'buy' | 'sell';
  /** The option that is traded, as a screen reader says it. */
  option: string;
  /** A sale buys its hedge, too. */
  isHedged?: boolean;
  onPress: () => void;
}

/**
 * Keeps the keyboard focus away from the button, where the next Enter or space would trade again. The field that had
 * the focus loses it, so that a quantity typed last counts.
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
