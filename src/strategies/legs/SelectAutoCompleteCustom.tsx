import Autocomplete from '@mui/material/Autocomplete';
import Box from '@mui/material/Box';
import TextField from '@mui/material/TextField';
import { useCallback, useRef } from 'react';
import { green } from '../../ui/page';

interface SelectAutoCompleteCustomProps {
  options: readonly number[];
  value: number | null;
  onChange: (strike: number) => void;
  atmValue: number;
  disabled?: boolean;
  error?: boolean;
  placeholder?: string;
  height?: number;
  width?: number | string;
  minWidth?: number;
}

/** Strikes that begin with the digits come first: "250" and Enter is meant for 25000, not for 22500. */
const matchesOf = (strikes: number[], digits: string): number[] => {
  const placeIn = (strike: number) => String(strike).indexOf(digits);
  return strikes.filter((strike) => placeIn(strike) >= 0).sort((one, other) => placeIn(one) - placeIn(other));
};

/** The strike picker: typing narrows its list, and a choice cannot be taken back to none. */
export const SelectAutoCompleteCustom = ({
  options,
  value,
  onChange,
  atmValue,
  disabled = false,
  error = false,
  placeholder = 'Select Strike',
  height = 28,
  width = '100%',
  minWidth = 70,
}: SelectAutoCompleteCustomProps) => {
  const bringToMiddle = useCallback((list: HTMLElement | null) => {
    // The list scrolls by itself while it opens: this has to come after that.
    const frame = requestAnimationFrame(() => {
      const option = list?.querySelector<HTMLElement>('[data-middle=true]');
      if (list && option) list.scrollTop = option.offsetTop - (list.clientHeight - option.offsetHeight) / 2;
    });
    return () => cancelAnimationFrame(frame);
  }, []);

  // A strike that was typed in full is chosen when the field is left, or "Place Order" would send the former one.
  const typed = useRef<number>(undefined);
  const followText = (text: string, reason: string) => {
    if (reason === 'blur' && typed.current && options.includes(typed.current)) onChange(typed.current);
    typed.current = reason === 'input' ? Number(text) : undefined;
  };

  return (
    <Autocomplete
      options={options}
      // Null stands for no choice yet; the types allow it only where a choice can be cleared.
      value={value as number}
      onChange={(_, strike) => onChange(strike)}
      onInputChange={(_, text, reason) => followText(text, reason)}
      filterOptions={(strikes, { inputValue }) => matchesOf(strikes, inputValue.trim())}
      getOptionLabel={String}
      disabled={disabled}
      disableClearable
      forcePopupIcon={false}
      autoHighlight
      blurOnSelect
      size="small"
      slotProps={{ listbox: { ref: bringToMiddle, sx: { maxHeight: 280 } } }}
      sx={{ width, minWidth, '& .MuiOutlinedInput-root.MuiInputBase-sizeSmall': { height, py: 0, px: 0.25 } }}
      renderInput={(input) => <TextField {...input} error={error} placeholder={placeholder} />}
      renderOption={({ key, ...option }, strike) => (
        <Box
          component="li"
          key={key}
          {...option}
          data-middle={strike === (value ?? atmValue)}
          sx={
            strike === atmValue
              ? { fontWeight: 'bold', color: ({ palette }) => green.E1(palette.mode) }
              : undefined
          }
        >
          {strike}
        </Box>
      )}
    />
  );
};
