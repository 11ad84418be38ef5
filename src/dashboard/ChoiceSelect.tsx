import MenuItem from '@mui/material/MenuItem';
import Select, { type SelectProps } from '@mui/material/Select';
import type { ReactNode } from 'react';

interface ChoiceSelectProps<Value> extends Pick<SelectProps, 'IconComponent' | 'sx'> {
  name: string;
  value: Value | '';
  choices: readonly Value[];
  labelOf?: (choice: Value) => ReactNode;
  onChoose: (choice: Value) => void;
}

/** A small select in the head of a chart. */
export const ChoiceSelect = <Value extends string>({
  name,
  choices,
  labelOf = (choice) => choice,
  onChoose,
  ...select
}: ChoiceSelectProps<Value>) => (
  <Select
    {...select}
    size="small"
    inputProps={{ 'aria-label': name }}
    onChange={({ target }) => onChoose(target.value as Value)}
  >
    {choices.map((choice) => (
      <MenuItem key={choice} value={choice} dense>
        {labelOf(choice)}
      </MenuItem>
    ))}
  </Select>
);
