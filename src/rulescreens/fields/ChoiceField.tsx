import MenuItem from '@mui/material/MenuItem';
import type { Theme } from '@mui/material/styles';
import TextField from '@mui/material/TextField';
import { readable, selectMenuProps } from '../../ui/page';

/** A value that is its own label, or a value, its label and whether it cannot be chosen. */
export type Choice<Value> = Value | readonly [value: Value, label: string, isOff?: boolean];

interface ChoiceFieldProps<Value> {
  label?: string;
  /** The accessible name, where there is no label. */
  name?: string;
  value: Value;
  choices: readonly Choice<Value>[];
  onChoose: (value: Value) => void;
  /** Heads the list and cannot be chosen. */
  placeholder?: string;
  /** What is wrong with the choice, or true if another text says so. */
  error?: string | boolean;
  disabled?: boolean;
  /** In pixels, or by the width of the window. */
  width?: number | { xs: number; xl: number };
}

const atTheMoney = ({ palette }: Theme) => ({ fontWeight: 'bold', color: readable.success(palette.mode) });

/** Scrolls a list that opens until the choice stands in its middle or, while there is none, the ATM strike. */
const centreList = (list: HTMLElement) => {
  const item =
    list.querySelector<HTMLElement>('.Mui-selected:not(.Mui-disabled)') ??
    list.querySelector<HTMLElement>('[data-value=ATM]');
  if (item) list.scrollTop = item.offsetTop - (list.clientHeight - item.offsetHeight) / 2;
};

const MenuProps = {
  ...selectMenuProps,
  slotProps: { ...selectMenuProps.slotProps, transition: { onEntering: centreList } },
};

export const ChoiceField = <Value extends string | number>(props: ChoiceFieldProps<Value>) => {
  const { name, value, choices, onChoose, placeholder, error, width = 96, ...field } = props;
  const items = choices.map((choice): readonly [Value, string | Value, boolean?] =>
    typeof choice === 'object' ? choice : [choice, choice],
  );
  // A list of strikes moves with the market, and may no longer contain the chosen one.
  if (value !== '' && !items.some(([each]) => each === value)) items.unshift([value, value]);
  return (
    <TextField
      {...field}
      select
      size="small"
      value={value}
      onChange={({ target }) => onChoose(target.value as Value)}
      error={Boolean(error)}
      helperText={typeof error === 'string' && error}
      slotProps={{
        inputLabel: { shrink: true },
        select: {
          displayEmpty: true,
          MenuProps,
          SelectDisplayProps: { 'aria-label': name },
        },
      }}
      sx={{ width }}
    >
      {placeholder && (
        <MenuItem value="" disabled>
          {placeholder}
        </MenuItem>
      )}
      {items.map(([each, label, isOff]) => (
        <MenuItem key={each} value={each} disabled={isOff} sx={label === 'ATM' ? atTheMoney : undefined}>
          {label}
        </MenuItem>
      ))}
    </TextField>
  );
};
