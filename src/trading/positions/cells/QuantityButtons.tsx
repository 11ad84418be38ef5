import type { MouseEvent } from 'react';
import { focusCell } from '../focusCell';

export interface QuantityButton {
  label: string | number;
  isDisabled: boolean;
  onPress: () => void;
}

/** Gives the keyboard focus to the cell. On the button, Enter or space would trade a second time. */
const leaveKeyboardToCell = (event: MouseEvent) => {
  event.preventDefault();
  focusCell(event.currentTarget);
};

interface QuantityButtonsProps {
  /** What a press does, for a screen reader. Its words are also the classes that colour the button. */
  action: 'Exit' | 'Add' | 'Move Away' | 'Move Close' | 'Move To';
  buttons: QuantityButton[];
}

/** Buttons that send their orders at one press. */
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
