import Popover from '@mui/material/Popover';
import Stack from '@mui/material/Stack';
import { type KeyboardEvent, type ReactNode, useCallback, useLayoutEffect, useRef } from 'react';
import { useWhenChanged } from '../../model/page';
import { isRefusedQuantity } from './isRefusedQuantity';
import { QuantityField } from './QuantityField';

interface QuantityPopoverProps<Mode extends string> {
  /** The cell that is traded; the popover is open while there is one. */
  anchor: HTMLElement | (() => HTMLElement) | null;
  mode: Mode;
  /** The mode that each key switches to: "F1" to "buy". */
  modeKeys: Readonly<Record<string, Mode>>;
  /** The background colour, which tells the modes apart. */
  colour: string;
  /** What is traded. */
  header: ReactNode;
  /** The text of the field. */
  quantity: string;
  lotSize: number;
  onEdit: (text: string) => void;
  onModeKey: (mode: Mode, key: string) => void;
  /** Enter, with a quantity above 0 in the field. `onClose` follows. */
  onConfirm: (quantity: number) => void;
  onClose: () => void;
  /** After closing, the keyboard focus does not go back to the element that had it before. */
  disableRestoreFocus?: boolean;
}

/** Hides a button that is only there for the tab key and for screen readers. */
const unseen = { width: 0, height: 0, padding: 0, border: 0, marginLeft: -8, opacity: 0 };

const takeKeyboard = (input: HTMLInputElement | null): void => {
  input?.focus({ preventScroll: true });
  input?.select();
};

/** Asks under a cell how many units to trade. */
export const QuantityPopover = <Mode extends string>({
  anchor,
  mode,
  modeKeys,
  colour,
  header,
  quantity,
  lotSize,
  onEdit,
  onModeKey,
  onConfirm,
  onClose,
  disableRestoreFocus,
}: QuantityPopoverProps<Mode>) => {
  const field = useRef<HTMLInputElement>(null);
  const isConfirmed = useRef(false);
  const isEdited = useRef(false);
  // Every opening and every mode begins a new quantity.
  const beginQuantity = () => {
    if (!anchor) return;
    isConfirmed.current = false;
    isEdited.current = false;
    takeKeyboard(field.current);
    // The grid may have taken the focus back. Text typed since is not selected, or the next key would replace it.
    const frame = requestAnimationFrame(() => !isEdited.current && takeKeyboard(field.current));
    return () => cancelAnimationFrame(frame);
  };
  useWhenChanged([anchor, mode], beginQuantity, useLayoutEffect);

  // The field is drawn later than the popover, and takes the focus at once: a fast hand types before the next frame.
  const attachField = useCallback((input: HTMLInputElement | null) => {
    field.current = input;
    takeKeyboard(input);
  }, []);
  const edit = (text: string) => {
    isEdited.current = true;
    onEdit(text);
  };

  const confirm = () => {
    if (isConfirmed.current || isRefusedQuantity(Number(quantity))) return;
    isConfirmed.current = true;
    onConfirm(Number(quantity));
    // The order leaves before anything is drawn.
    setTimeout(onClose);
  };

  const onKeyDown = (event: KeyboardEvent) => {
    const next = modeKeys[event.key];
    // A key that bounces must not trade twice.
    if (isConfirmed.current) {
      event.preventDefault();
    } else if (next) {
      event.preventDefault();
      onModeKey(next, event.key);
    } else if (event.key === 'Enter') {
      event.preventDefault();
      confirm();
    }
  };

  return (
    <Popover
      open={Boolean(anchor)}
      anchorEl={anchor}
      anchorOrigin={{ vertical: 'bottom', horizontal: 'left' }}
      transitionDuration={0}
      disableScrollLock
      disableRestoreFocus={disableRestoreFocus}
      onClose={onClose}
      onKeyDown={onKeyDown}
      slotProps={{
        paper: {
          sx: { width: 250, p: 0.75, backgroundImage: 'none', backgroundColor: colour },
        },
      }}
    >
      <Stack direction="row" sx={{ alignItems: 'center', justifyContent: 'space-between', gap: 1 }}>
        {header}
        <QuantityField
          inputRef={attachField}
          name="Quantity"
          placeholder="Enter Qty"
          value={quantity}
          lotSize={lotSize}
          onEdit={edit}
          sx={{ width: 96, flexShrink: 0 }}
        />
        <button type="button" aria-label="Place order" style={unseen} onClick={confirm} />
      </Stack>
    </Popover>
  );
};
