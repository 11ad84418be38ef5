import InputAdornment from '@mui/material/InputAdornment';
import OutlinedInput from '@mui/material/OutlinedInput';
import { useState } from 'react';
import type { CustomOrderLeg } from '../../execution';

interface PriceFieldProps {
  leg: CustomOrderLeg;
  placeholder: string;
  onChange: (limitPrice: number | '') => void;
}

const priceOf = (text: string) => Number(text) || '';

/** A leg's limit price in rupees, or its protection in percent. */
export const PriceField = ({ leg, placeholder, onChange }: PriceFieldProps) => {
  // "0" and "0.0" are no price, but they have to stay on the way to "0.05".
  const [typed, setTyped] = useState('');
  const type = (text: string) => {
    setTyped(text);
    onChange(priceOf(text));
  };
  return (
    <OutlinedInput
      type="number"
      size="small"
      required
      placeholder={placeholder}
      value={priceOf(typed) === leg.limitPrice ? typed : leg.limitPrice}
      error={Boolean(leg.limitError)}
      onChange={({ target }) => type(target.value.replace(/^-/, ''))}
      onBlur={() => setTyped('')}
      endAdornment={<InputAdornment position="end">{leg.orderType === 'Limit' ? '₹' : '%'}</InputAdornment>}
      inputProps={{ 'aria-label': 'Limit Price', min: 0, step: 'any' }}
      sx={{ pr: 1, '& input': { pr: 0 }, '& ::-webkit-inner-spin-button': { display: 'none' } }}
    />
  );
};
