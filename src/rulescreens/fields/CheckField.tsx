import Checkbox from '@mui/material/Checkbox';
import FormControlLabel from '@mui/material/FormControlLabel';

interface CheckFieldProps {
  label: string;
  checked: boolean;
  onCheck: (checked: boolean) => void;
  disabled?: boolean;
}

export const CheckField = ({ label, checked, onCheck, disabled }: CheckFieldProps) => (
  <FormControlLabel
    label={label}
    disabled={disabled}
    control={<Checkbox checked={checked} onChange={({ target }) => onCheck(target.checked)} />}
    slotProps={{ typography: { variant: 'body2', noWrap: true } }}
    sx={{ height: 28, gap: 0.75 }}
  />
);
