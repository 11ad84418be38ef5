import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AtmMove } from './atmMove';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** The strikes that are seen, each with the milliseconds since the one before. */
test.each<[string, [number, number | undefined][], boolean[]]>([
  [
    'the same strike waits for nothing',
    [
      [0, 100],
      [5, 100],
    ],
    [true, true],
  ],
  [
    'a new one settles',
    [
      [0, 100],
      [5, 200],
      [200, 200],
      [50, 200],
    ],
    [true, false, false, true],
  ],
  [
    'a strike that comes back has not moved',
    [
      [0, 100],
      [5, 200],
      [5, 100],
    ],
    [true, false, true],
  ],
  [
    'one that goes on moving is held back for a second',
    [
      [0, 100],
      [5, 200],
      [200, 300],
      [200, 400],
      [200, 500],
      [200, 600],
      [200, 700],
    ],
    [true, false, false, false, false, false, true],
  ],
  [
    'so is one without a price',
    [
      [0, 100],
      [5, undefined],
      [999, undefined],
      [1, undefined],
      [1, undefined],
    ],
    [true, false, false, true, true],
  ],
])('%s', (_, seen, comparable) => {
  const move = new AtmMove();
  const answers = seen.map(([pause, strike]) => {
    vi.advanceTimersByTime(pause);
    return move.isOver(strike);
  });
  expect(answers).toEqual(comparable);
});
