// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it, vi } from 'vitest';
import { DeleteButton, PlaceNowButton } from './buttons';

afterEach(cleanup);

it('deletes nothing with the second click of a double click, whose first has added a rule', () => {
  const remove = vi.fn();
  render(<DeleteButton name="Delete" onClick={remove} />);
  const clicks = [2, 1].map((detail) => {
    fireEvent.click(screen.getByRole('button'), { detail });
    return remove.mock.calls.length;
  });
  expect(clicks).toEqual([0, 1]);
});

it('places nothing more with the Enter that follows a click', async () => {
  const place = vi.fn();
  render(<PlaceNowButton name="Place Order Now" onClick={place} />);
  await userEvent.click(screen.getByRole('button'));
  await userEvent.keyboard('{Enter}');
  expect(place).toHaveBeenCalledOnce();
});
