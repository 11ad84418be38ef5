// @vitest-environment jsdom
import { cleanup, render } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { Clock } from './Clock';

afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

it('changes on the full second, from the first one on', () => {
  vi.useFakeTimers({ now: new Date(2026, 7, 10, 21, 5, 7, 999) });
  render(<Clock />);
  const shown = () => document.querySelector('time')?.textContent;
  expect(shown()).toBe('9:05:07 PM');
  vi.advanceTimersByTime(1);
  expect(shown()).toBe('9:05:08 PM');
  vi.advanceTimersByTime(999);
  expect(shown()).toBe('9:05:08 PM');
  vi.advanceTimersByTime(1);
  expect(shown()).toBe('9:05:09 PM');
});
