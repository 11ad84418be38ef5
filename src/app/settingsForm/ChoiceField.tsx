import Close from '@mui/icons-material/Close';
import FormControl from '@mui/material/FormControl';
import IconButton from '@mui/material/IconButton';
import InputAdornment from '@mui/material/InputAdornment';
import ListSubheader from '@mui/material/ListSubheader';
import MenuItem from '@mui/material/MenuItem';
import Select from '@mui/material/Select';
import { useId } from 'react';
import { InfoLabel, selectMenuProps } from '../../ui/page';
import type { Choice } from './choices';

interface ChoiceFieldProps {
  label: string;
  info: string;
  value: string | number;
  choices: readonly Choice[];
  onChange: (value: string | number) => void;
  /** The value that stands for no choice. The field then shows "Select", and a choice can be cleared. */
  none?: string | number;
}

const NoArrow = () => null;

/** A pick-list with its label above. */
export const ChoiceField = ({ label, info, value, choices, onChange, none }: ChoiceFieldProps) => {
  const id = useId();
  const canBeCleared = none !== undefined;
  return (
    <FormControl fullWidth size="small">
      <InfoLabel id={id} label={label} info={info} />
      <Select
        displayEmpty
        labelId={id}
        value={value}
        onChange={({ target }) => onChange(target.value)}
        MenuProps={selectMenuProps}
        {...(canBeCleared && { IconComponent: NoArrow })}
        endAdornment={
          canBeCleared &&
          value !== none && (
            <InputAdornment position="end" sx={{ ml: -3, mr: -1 }}>
              <IconButton edge="end" aria-label={`Clear ${label}`} onClick={() => onChange(none)}>
                <Close />
              </IconButton>
            </InputAdornment>
          )
        }
      >
        {canBeCleared && (
          <MenuItem value={none} disabled>
            <em>Select</em>
          </MenuItem>
        )}
        {choices.flatMap(({ value: entry, text, heading }) => [
          heading && <ListSubheader key={heading}>{heading}</ListSubheader>,
          <MenuItem key={entry} value={entry}>
            {text}
          </MenuItem>,
        ])}
      </Select>
    </FormControl>
  );
};
