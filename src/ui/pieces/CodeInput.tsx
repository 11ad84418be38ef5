import OutlinedInput from '@mui/material/OutlinedInput';
import Stack from '@mui/material/Stack';
import { type ClipboardEvent, type InputEvent, type KeyboardEvent, useEffect, useRef } from 'react';
import { type CodeEntry, pasteInto, typeInto } from './codeBoxes';

interface CodeInputProps {
  label: string;
  value: string;
  onChange: (code: string) => void;
  /** How many characters the code has. */
  length?: number;
}

/** A one-time code, with a box for each character. */
export const CodeInput = ({ label, value, onChange, length = 6 }: CodeInputProps) => {
  const row = useRef<HTMLDivElement>(null);
  const focus = (box: number) => row.current?.querySelectorAll('input')[box]?.focus();
  const isEmpty = value === '';
  // A code that was refused is cleared, and the next one begins in the first box.
  useEffect(() => {
    if (isEmpty) row.current?.querySelector('input')?.focus();
  }, [isEmpty]);

  const take = ({ code, focus: next }: CodeEntry) => {
    onChange(code);
    focus(next);
  };

  const typed = (box: number) => (event: InputEvent<HTMLInputElement>) =>
    take(typeInto(value, box, event.currentTarget.value, length));

  const pasted = (box: number) => (event: ClipboardEvent) => {
    event.preventDefault();
    take(pasteInto(value, box, event.clipboardData.getData('text'), length));
  };

  const pressed = (box: number) => (event: KeyboardEvent<HTMLInputElement>) => {
    const { selectionEnd } = event.currentTarget;
    const targets: Partial<Record<string, number>> = {
      ArrowLeft: box - 1,
      ArrowRight: box + 1,
      Home: 0,
      End: length - 1,
      // By itself, Backspace deletes nothing in an empty box, nor with the caret before the character.
      Backspace: value[box] ? undefined : box - 1,
    };
    const target = targets[event.key];
    if (target !== undefined) focus(target);
    else if (event.key === 'Backspace' && selectionEnd === 0) take(typeInto(value, box, '', length));
    else return;
    event.preventDefault();
  };

  return (
    <Stack
      ref={row}
      direction="row"
      role="group"
      aria-label={label}
      sx={{ gap: 1, justifyContent: 'center' }}
    >
      {Array.from({ length }, (_, box) => (
        <OutlinedInput
          // biome-ignore lint/suspicious/noArrayIndexKey: a box is its place.
          key={box}
          value={value[box] ?? ''}
          autoComplete="one-time-code"
          onFocus={({ target }) => target.select()}
          inputProps={{
            'aria-label': `${label}, character ${box + 1} of ${length}`,
            onInput: typed(box),
            onPaste: pasted(box),
            onKeyDown: pressed(box),
          }}
          sx={{ width: 48, height: 52, '& input': { px: 0, textAlign: 'center', fontSize: 20 } }}
        />
      ))}
    </Stack>
  );
};
