import VpnKey from '@mui/icons-material/VpnKey';
import IconButton from '@mui/material/IconButton';
import Tooltip from '@mui/material/Tooltip';
import { type KeyboardEvent, useEffect, useId, useState } from 'react';
import { InputComponent } from '../../ui/page';
import { rowId, SavedLoginList } from './SavedLoginList';
import { matchingLogins, type SavedLogin } from './savedLogins';

interface LoginEmailFieldProps {
  value: string;
  onChange: (email: string) => void;
  errors: Record<string, string | undefined>;
  savedLogins: readonly SavedLogin[];
  onChoose: (login: SavedLogin) => void;
  onRemove: (login: SavedLogin) => void;
}

/** Gives the field the focus when a message box closes. Nothing behind an open box can take the focus. */
const useFocusAfterBox = (field: HTMLElement | null): void =>
  useEffect(() => {
    const box = document.querySelector('dialog[open]');
    const focus = () => field?.querySelector('input')?.focus();
    box?.addEventListener('close', focus);
    return () => box?.removeEventListener('close', focus);
  }, [field]);

/** The e-mail, with the saved logins that match what is typed: by mouse, or by arrow keys, Enter and Escape. */
export const LoginEmailField = ({
  value,
  onChange,
  errors,
  savedLogins,
  onChoose,
  onRemove,
}: LoginEmailFieldProps) => {
  const listId = useId();
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const [isOpen, setOpen] = useState(false);
  const [activeRow, setActiveRow] = useState(-1);
  useFocusAfterBox(anchor);
  const hasLogins = savedLogins.length > 0;
  const matches = matchingLogins(savedLogins, value);
  const isListShown = isOpen && matches.length > 0;

  const open = () => setOpen(hasLogins);
  const close = () => {
    setOpen(false);
    setActiveRow(-1);
  };
  const choose = (login: SavedLogin) => {
    close();
    onChoose(login);
  };
  const toggle = () => {
    if (isListShown) return close();
    if (matches.length === 0) onChange('');
    // The focus opens the list, and lets the arrow keys reach it.
    anchor?.querySelector('input')?.focus();
    open();
  };

  const pressed = (event: KeyboardEvent) => {
    const steps: Partial<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1 };
    const step = steps[event.key];
    const active = isListShown ? matches[activeRow] : undefined;
    if (step && hasLogins) {
      setActiveRow(Math.min(Math.max(activeRow + step, 0), matches.length - 1));
      open();
    } else if (event.key === 'Enter' && active) choose(active);
    else if (event.key === 'Delete' && event.shiftKey && active) onRemove(active);
    else if (event.key === 'Escape' && isListShown) close();
    else return;
    event.preventDefault();
  };

  return (
    <>
      <InputComponent
        name="email"
        label="Email"
        isRequired
        placeholder="you@example.com"
        value={value}
        errors={errors}
        onChange={({ target }) => {
          onChange(target.value);
          setActiveRow(-1);
          open();
        }}
        inputProps={{
          autoFocus: true,
          autoComplete: 'username',
          ...(hasLogins && {
            role: 'combobox',
            'aria-expanded': isListShown,
            'aria-controls': listId,
            'aria-autocomplete': 'list',
            'aria-activedescendant': isListShown && activeRow >= 0 ? rowId(listId, activeRow) : undefined,
          }),
          onFocus: open,
          onClick: open,
          onBlur: close,
          onKeyDown: pressed,
        }}
        InputProps={{
          ref: setAnchor,
          endAdornment: hasLogins && (
            <Tooltip title={isListShown ? 'Close saved logins' : 'Saved logins autofill'}>
              <IconButton
                edge="end"
                // The arrow keys open the list as well, and Tab leads on to the password.
                tabIndex={-1}
                onMouseDown={(event) => event.preventDefault()}
                onClick={toggle}
              >
                <VpnKey />
              </IconButton>
            </Tooltip>
          ),
        }}
      />
      {isListShown && (
        <SavedLoginList
          id={listId}
          anchor={anchor}
          logins={matches}
          typedEmail={value}
          activeRow={activeRow}
          onChoose={choose}
          onRemove={onRemove}
        />
      )}
    </>
  );
};
