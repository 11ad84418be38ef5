// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { isForGoneRow } from './secondClick';

afterEach(cleanup);

/** Each click as the browser counts it: the row under the pointer, and which click in a quick succession it is. */
it.each<[clicks: [row: string, detail: number][], taken: string]>([
  [
    [
      ['A', 1],
      ['B', 2],
    ],
    'A',
  ],
  [
    [
      ['A', 1],
      ['B', 2],
      ['B', 3],
      ['C', 4],
    ],
    'ABC',
  ],
  [
    [
      ['A', 1],
      ['A', 2],
    ],
    'AA',
  ],
  [
    [
      ['A', 1],
      ['B', 1],
      ['C', 1],
    ],
    'ABC',
  ],
])('of the clicks %j those on "%s" count', (clicks, expected) => {
  let taken = '';
  render(
    <table>
      <tbody>
        {['A', 'B', 'C'].map((row) => (
          <tr key={row}>
            <td>
              <button
                type="button"
                onClick={(event) => {
                  if (!isForGoneRow(event)) taken += row;
                }}
              >
                {row}
              </button>
            </td>
          </tr>
        ))}
      </tbody>
    </table>,
  );
  for (const [row, detail] of clicks) fireEvent.click(screen.getByText(row), { detail });
  expect(taken).toBe(expected);
});
