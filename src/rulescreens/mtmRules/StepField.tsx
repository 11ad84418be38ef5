import InputAdornment from '@mui/material/InputAdornment';
import TextField, { type TextFieldProps } from '@mui/material/TextField';
import { takeCommaAsPoint } from '../../ui/page';

interface StepFieldProps extends Pick<TextFieldProps, 'onBeforeInput'> {
  label: string;
  value: string | number | null;
  onEdit: (text: string) => void;
  step?: number;
  min?: number;
  /** Stands at the end of the field. */
  unit?: string;
  placeholder?: string;
  disabled?: boolean;
  width: number | string;
}

/** A number that the arrow keys move in steps. */
export const StepField = ({ value, onEdit, step, min, unit, width, ...field }: StepFieldProps) => (
  <TextField
    {...field}
    size="small"
    type={field.disabled ? 'text' : 'number'}
    value={value ?? ''}
    onChange={({ target }) => onEdit(target.value)}
    slotProps={{
      inputLabel: { shrink: true },
      htmlInput: { step, min },
      input: { endAdornment: unit && <InputAdornment position="end">{unit}</InputAdornment> },
    }}
    sx={{
      width,
      '& input::-webkit-inner-spin-button': { display: 'none' },
      '& .MuiInputBase-adornedEnd': { pr: 1, '& input': { pr: 0 } },
    }}
  />
);

export const multiplierProps = { step: 0.05, min: 0.01, onBeforeInput: takeCommaAsPoint };
