import TextField from '@mui/material/TextField';

interface NumberFieldProps {
  label?: string;
  /** The accessible name, where there is no label. */
  name?: string;
  value: string | number | null | undefined;
  onEdit: (text: string) => void;
  /** What is wrong with the number, or true if another text says so. */
  error?: string | boolean;
  placeholder?: string;
  disabled?: boolean;
  width?: number;
  maxLength?: number;
}

/**
 * Takes a number as text. The browser's own number field hands on a mistyped one as empty, which would be read as
 * "no stop loss".
 */
export const NumberField = ({
  name,
  value,
  onEdit,
  error,
  width = 84,
  maxLength,
  ...props
}: NumberFieldProps) => (
  <TextField
    {...props}
    size="small"
    autoComplete="off"
    value={value ?? ''}
    onChange={({ target }) => onEdit(target.value)}
    error={Boolean(error)}
    helperText={typeof error === 'string' && error}
    slotProps={{
      inputLabel: { shrink: true },
      htmlInput: { inputMode: 'decimal', 'aria-label': name, maxLength },
    }}
    sx={{ width }}
  />
);
