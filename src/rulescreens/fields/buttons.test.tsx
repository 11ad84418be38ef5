// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { DeleteButton } from './buttons';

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
