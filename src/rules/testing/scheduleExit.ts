import { fireEvent, screen } from '@testing-library/react';
import { clockText, now } from '../../model';

/** Schedules the exit of a share as a trader does. Returns its time; undefined where the button is held back. */
export const scheduleExit = (percentage: number, seconds: number): string | undefined => {
  const clock = screen.getByLabelText<HTMLButtonElement>(`Schedule Exit ${percentage}%`);
  if (clock.disabled) return;
  const time = clockText(now() + seconds * 1000);
  fireEvent.click(clock);
  fireEvent.change(screen.getByLabelText(`Exit ${percentage}% Time`), { target: { value: time } });
  fireEvent.click(screen.getByText('Set Time'));
  return `${percentage}% at ${time}`;
};

/** A scheduled exit stands on its button until it has closed all that it should. Then there is nothing to cancel. */
export const cancelScheduledExit = (percentage: number): void => {
  fireEvent.click(screen.getByLabelText(`Schedule Exit ${percentage}%`));
  screen.queryByText('Cancel')?.click();
};
