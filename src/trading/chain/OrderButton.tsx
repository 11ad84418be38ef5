import { type MouseEvent, useRef } from 'react';
import { useOrderStoreContext } from '../../model/page';
import { isRefusedQuantity } from '../quantity/isRefusedQuantity';
import { isForGoneRow } from '../secondClick';

interface OrderButtonProps {
  side: 'buy' | 'sell';
  /** What is traded, for those who cannot see the row. */
  option: string;
  /** A sale buys its hedge, too. */
  isHedged?: boolean;
  onPress: () => void;
}

/** The name of the field whose quantity the buttons order. */
export const ORDER_QUANTITY = 'orderQuantity';

/** Left without a quantity, the field shows the last one again, which was not meant. */
const isLeftEmpty = (field: Element | null): boolean =>
  field instanceof HTMLInputElement && field.name === ORDER_QUANTITY && !(Number(field.value) > 0);

/** Sends an order at one press. */
export const OrderButton = ({ side, option, isHedged, onPress }: OrderButtonProps) => {
  const { orderQuantity } = useOrderStoreContext();
  const hasNone = useRef(false);
  /**
   * Left with the keyboard focus, the button would trade again at the next Enter or blank. What had the focus before
   * gives it up, so that a quantity typed last counts.
   */
  const keepFocusAway = (event: MouseEvent) => {
    event.preventDefault();
    const focused = document.activeElement as HTMLElement | null;
    hasNone.current = isLeftEmpty(focused);
    focused?.blur();
  };
  const press = (event: MouseEvent) => {
    if (!isForGoneRow(event) && !isRefusedQuantity(hasNone.current ? 0 : orderQuantity)) onPress();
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
