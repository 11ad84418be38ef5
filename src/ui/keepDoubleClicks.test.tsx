// @vitest-environment jsdom
import Dialog from '@mui/material/Dialog';
import Popover from '@mui/material/Popover';
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { keepDoubleClicks } from './keepDoubleClicks';

const trade = vi.fn();
const dismiss = vi.fn();

const Page = ({ Layer }: { Layer: typeof Popover | typeof Dialog }) => {
  const [isOpen, setIsOpen] = useState(false);
  const close = () => setIsOpen(false);
  dismiss.mockImplementation(close);
  return (
    <>
      <button type="button" onClick={() => setIsOpen(true)}>
        Open
      </button>
      <button type="button" onClick={trade}>
        Exit
      </button>
      <Layer open={isOpen} onClose={dismiss} transitionDuration={0}>
        <button type="button" onClick={close}>
          Choice
        </button>
      </Layer>
    </>
  );
};

keepDoubleClicks();
afterEach(() => {
  cleanup();
  vi.clearAllMocks();
});

it.each([
  ['menu', Popover],
  ['dialog', Dialog],
])('keeps the second click of a double click from what lies around or beneath a %s', async (_, Layer) => {
  render(<Page Layer={Layer} />);
  const click = (target: Element, detail: number) => {
    fireEvent.mouseDown(target);
    fireEvent.click(target, { detail });
  };
  const press = (text: string, detail: number) => click(screen.getByText(text), detail);
  const pressAround = (detail: number) =>
    click(
      document.querySelector('.MuiDialog-container') ?? document.querySelector('.MuiBackdrop-root')!,
      detail,
    );
  const closed = () => waitFor(() => expect(screen.queryByText('Choice')).toBeNull());

  press('Open', 1);
  pressAround(2);
  expect(dismiss).not.toHaveBeenCalled();
  press('Choice', 1);
  await closed();
  press('Exit', 2);
  expect(trade).not.toHaveBeenCalled();
  press('Exit', 3);
  expect(trade).toHaveBeenCalledOnce();

  // The trader closes it to reach the button.
  press('Open', 1);
  pressAround(1);
  await closed();
  press('Exit', 2);
  expect(trade).toHaveBeenCalledTimes(2);
});
