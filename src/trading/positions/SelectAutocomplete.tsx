import ListSubheader from '@mui/material/ListSubheader';
import Menu from '@mui/material/Menu';
import MenuItem from '@mui/material/MenuItem';
import { useState } from 'react';
import { focusCell } from './focusCell';

export interface SelectOptions<Value> {
  heading?: string;
  options: readonly { value: Value; text: string }[];
}

interface SelectAutocompleteProps<Value> {
  /** The accessible name of the button. */
  label: string;
  value: Value | null;
  /** What the button shows while the list is closed. */
  text: string;
  /** Called when the list opens. */
  groups: () => readonly SelectOptions<Value>[];
  onChange: (value: Value) => void;
}

/** Scrolls a list that opens until the chosen option stands in its middle. */
const bringChoiceToMiddle = (list: HTMLElement | null) => {
  const choice = list?.querySelector<HTMLElement>('.Mui-selected');
  if (list && choice) list.scrollTop = choice.offsetTop - (list.clientHeight - choice.offsetHeight) / 2;
};

/**
 * A small pick-list for cells, which typing searches. A grid has hundreds of them, so a closed one is only a button.
 */
export const SelectAutocomplete = <Value extends string | number>({
  label,
  value,
  text,
  groups,
  onChange,
}: SelectAutocompleteProps<Value>) => {
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const choose = (chosen: Value) => {
    setAnchor(null);
    onChange(chosen);
  };
  return (
    <>
      <button
        type="button"
        tabIndex={-1}
        className="select"
        aria-label={label}
        aria-haspopup="menu"
        // The cell gets the keyboard back when the list has closed.
        onMouseDown={(event) => {
          event.preventDefault();
          focusCell(event.currentTarget);
        }}
        onClick={({ currentTarget }) => setAnchor(currentTarget)}
      >
        {text}
      </button>
      {anchor && (
        <Menu
          open
          anchorEl={anchor}
          onClose={() => setAnchor(null)}
          transitionDuration={0}
          slotProps={{ paper: { ref: bringChoiceToMiddle, sx: { maxHeight: 280 } } }}
        >
          {groups().flatMap(({ heading, options }) => [
            heading && <ListSubheader key={heading}>{heading}</ListSubheader>,
            ...options.map((option) => (
              <MenuItem
                key={option.value}
                dense
                selected={option.value === value}
                onClick={() => choose(option.value)}
              >
                {option.text}
              </MenuItem>
            )),
          ])}
        </Menu>
      )}
    </>
  );
};
