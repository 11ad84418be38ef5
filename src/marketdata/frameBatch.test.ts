// @vitest-environment jsdom
import { afterEach, expect, test, vi } from 'vitest';
import { createFrameBatch } from './frameBatch';

afterEach(() => vi.restoreAllMocks());

test('hands on the newest value of each key once per frame, in the order in which the keys came', async () => {
  const batches: unknown[] = [];
  const frames = createFrameBatch<string, number>((batch) => void batches.push([...batch]));
  frames.add([
    ['a', 1],
    ['b', 2],
  ]);
  frames.add([['a', 3]]);
  expect(batches).toEqual([]);
  await vi.waitFor(() =>
    expect(batches).toEqual([
      [
        ['a', 3],
        ['b', 2],
      ],
    ]),
  );
  frames.end();
});

test('a hidden page waits for no frame', () => {
  const batches: unknown[] = [];
  const frames = createFrameBatch<string, number>((batch) => void batches.push([...batch]));
  frames.add([['a', 1]]);
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  document.dispatchEvent(new Event('visibilitychange'));
  frames.add([['b', 2]]);
  expect(batches).toEqual([[['a', 1]], [['b', 2]]]);
  frames.end();
});

test('a page behind a locked screen waits for no frame, though it counts as visible', async () => {
  vi.spyOn(window, 'requestAnimationFrame').mockReturnValue(1);
  const batches: unknown[] = [];
  const frames = createFrameBatch<string, number>((batch) => void batches.push([...batch]));
  frames.add([['a', 1]]);
  await vi.waitFor(() => expect(batches).toEqual([[['a', 1]]]));
  frames.add([['a', 2]]);
  await vi.waitFor(() => expect(batches).toEqual([[['a', 1]], [['a', 2]]]));
  frames.end();
});
