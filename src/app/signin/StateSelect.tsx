import FormControl from '@mui/material/FormControl';
import FormHelperText from '@mui/material/FormHelperText';
import FormLabel from '@mui/material/FormLabel';
import MenuItem from '@mui/material/MenuItem';
import Select from '@mui/material/Select';
import { useId } from 'react';
import { StateList } from '../../model';
import { selectMenuProps } from '../../ui/page';

interface StateSelectProps {
  label: string;
  /** Numeric code of the state; the empty text when none is chosen. */
  value: number | '';
  onChange: (state: number | '') => void;
  error?: string;
  /** The choice can be taken back. */
  canBeEmptied?: boolean;
}

/** Chooses an Indian state or union territory. */
export const StateSelect = ({ label, value, onChange, error, canBeEmptied = false }: StateSelectProps) => {
  const id = useId();
  return (
    <FormControl fullWidth>
      <FormLabel id={`${id}-label`} sx={{ mb: 0.5 }}>
        {label}
      </FormLabel>
      <Select
        displayEmpty
        error={Boolean(error)}
        labelId={`${id}-label`}
        aria-describedby={error && `${id}-error`}
        value={value}
        onChange={({ target }) => onChange(target.value)}
        renderValue={(state) =>
          StateList.find((entry) => entry.value === state)?.text ?? <em>Select State</em>
        }
        MenuProps={selectMenuProps}
        sx={{ height: 48, backgroundColor: 'background.default' }}
      >
        {canBeEmptied && (
          <MenuItem value="">
            <em>Select State</em>
          </MenuItem>
        )}
        {StateList.map((state) => (
          <MenuItem key={state.value} value={state.value}>
            {state.text}
          </MenuItem>
        ))}
      </Select>
      {error && (
        <FormHelperText error id={`${id}-error`}>
          {error}
        </FormHelperText>
      )}
    </FormControl>
  );
};
