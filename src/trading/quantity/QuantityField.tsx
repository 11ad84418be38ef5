import TextField, { type TextFieldProps } from '@mui/material/TextField';
import type { KeyboardEvent } from 'react';

/** Ignores the mouse wheel above a field that has the focus, where it would change what is ordered. */
export const ignoreWheel = (input: HTMLInputElement | null) => {
  const onWheel = (event: WheelEvent) => {
    if (document.activeElement === input) event.preventDefault();
  };
  input?.addEventListener('wheel', onWheel, { passive: false });
  return () => input?.removeEventListener('wheel', onWheel);
};

const takeDigitsOnly = (event: KeyboardEvent) => {
  const isCharacter = event.key.length === 1 && !event.ctrlKey && !event.metaKey && !event.altKey;
  if (isCharacter && !/\d/.test(event.key)) event.preventDefault();
};

interface QuantityFieldProps extends Omit<TextFieldProps, 'slotProps' | 'type' | 'onChange'> {
  value: string;
  /** The field's arrows step by one lot. */
  lotSize: number;
  max?: number;
  /** The accessible name, for a field without a label. */
  name?: string;
  onEdit: (text: string) => void;
}

/** Takes a quantity in units. */
export const QuantityField = ({ lotSize, max, name, onEdit, sx, ...props }: QuantityFieldProps) => (
  <TextField
    size="small"
    onKeyDown={takeDigitsOnly}
    {...props}
    type="number"
    // The browser draws the arrows, and has to know whether the background is dark.
    sx={[({ palette }) => ({ colorScheme: palette.mode }), ...(Array.isArray(sx) ? sx : [sx])]}
    onChange={({ target }) => onEdit(target.value)}
    slotProps={{ htmlInput: { ref: ignoreWheel, min: 0, max, step: lotSize, 'aria-label': name } }}
  />
);
