import TextField from '@mui/material/TextField';
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react';
import { intoTradingHours } from '../../model';
import { editTime, sectionAt, type TimeEdit } from './timeKeys';

interface TimeFieldProps {
  label?: string;
  /** "09:20:00 AM" */
  value: string;
  onChange: (time: string) => void;
  disabled?: boolean;
  autoFocus?: boolean;
  width?: number;
}

/** Takes a time of the trading day, section by section. What it shows is a complete time at every moment. */
export const TimeField = ({ label, value, onChange, width = 120, ...props }: TimeFieldProps) => {
  const input = useRef<HTMLInputElement>(null);
  const [place, setPlace] = useState<Omit<TimeEdit, 'time'>>();
  useLayoutEffect(() => {
    if (place) input.current?.setSelectionRange(place.section * 3, place.section * 3 + 2);
  });

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    const edit = editTime({ section: 0, ...place, time: value }, event.key);
    if (!edit) return;
    event.preventDefault();
    setPlace(edit);
    if (edit.time !== value) onChange(edit.time);
  };
  const paste = (text: string) => {
    const time = intoTradingHours(text.trim());
    if (time) onChange(time);
  };
  return (
    <TextField
      {...props}
      size="small"
      label={label}
      value={value}
      inputRef={input}
      onChange={({ target }) => paste(target.value)}
      onFocus={() => setPlace({ section: 0 })}
      onBlur={() => setPlace(undefined)}
      slotProps={{
        htmlInput: {
          'aria-label': label ?? 'Time',
          onKeyDown,
          onClick: () => setPlace({ section: sectionAt(input.current?.selectionStart ?? 0) }),
        },
      }}
      sx={{ width, flexShrink: 0, '& .MuiInputBase-root': { fontSize: 13 } }}
    />
  );
};
