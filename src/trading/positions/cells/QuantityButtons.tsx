import type { MouseEvent } from 'react';
import { focusCell } from '../focusCell';

export interface QuantityButton {
  label: string | number;
  isDisabled: boolean;
  onPress: () => void;
}

/** On the button, Enter or a blank would trade a second time. */
const leaveKeyboardToCell = (event: MouseEvent) => {
  event.preventDefault();
  focusCell(event.currentTarget);
};

interface QuantityButtonsProps {
  /** What a press does, for those who cannot see the column; a class of the grid's style, too. */
  action: 'Exit' | 'Add' | 'Move Away' | 'Move Close' | 'Move To';
  buttons: QuantityButton[];
}

/** Each sends its orders at one press. */
export const QuantityButtons = ({ action, buttons }: QuantityButtonsProps) =>
  buttons.map(({ label, isDisabled, onPress }, place) => (
    <button
      // biome-ignore lint/suspicious/noArrayIndexKey: two buttons may have the same label
      key={place}
      type="button"
      tabIndex={-1}
      className={action}
      aria-label={`${action} ${label}`}
      disabled={isDisabled}
      onMouseDown={leaveKeyboardToCell}
      onClick={onPress}
    >
      {label}
    </button>
  ));
