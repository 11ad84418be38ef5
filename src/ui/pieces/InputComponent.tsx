import FormControl from '@mui/material/FormControl';
import FormLabel from '@mui/material/FormLabel';
import TextField, { type TextFieldProps } from '@mui/material/TextField';

interface InputComponentProps {
  name: string;
  label: string;
  value: string;
  onChange: TextFieldProps['onChange'];
  /** What is wrong with each field, by its name. */
  errors: Record<string, string | undefined>;
  placeholder?: string;
  isRequired?: boolean;
  type?: string;
  InputProps?: NonNullable<TextFieldProps['slotProps']>['input'];
  inputProps?: NonNullable<TextFieldProps['slotProps']>['htmlInput'];
}

/** A text field of the account screens, with its label above and its error below. */
export const InputComponent = ({
  name,
  label,
  value,
  onChange,
  errors,
  placeholder = '',
  isRequired = false,
  type = 'text',
  InputProps,
  inputProps,
}: InputComponentProps) => (
  <FormControl fullWidth>
    <FormLabel htmlFor={name} sx={{ mb: 0.5 }}>
      {label}
      {isRequired && '*'}
    </FormLabel>
    <TextField
      id={name}
      name={name}
      type={type}
      value={value}
      onChange={onChange}
      placeholder={placeholder}
      required={isRequired}
      error={Boolean(errors[name])}
      helperText={errors[name]}
      slotProps={{ input: InputProps, htmlInput: inputProps }}
      sx={{ '& .MuiOutlinedInput-root': { height: 48 } }}
      fullWidth
    />
  </FormControl>
);
