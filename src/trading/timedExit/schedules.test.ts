import { afterEach, expect, it, vi } from 'vitest';
import { isOfAnotherDay } from './schedules';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

it.each([
  ['Asia/Kolkata', '2026-08-10T15:00+05:30', '2026-08-10T15:29+05:30', false],
  ['Asia/Kolkata', '2026-08-10T15:00+05:30', '2026-08-11T09:15+05:30', true],
  // The machine has slept until midnight.
  ['Asia/Kolkata', '2026-08-10T10:59+05:30', '2026-08-11T00:10+05:30', true],
  // Set after midnight, for the morning.
  ['Asia/Kolkata', '2026-08-11T09:20+05:30', '2026-08-11T00:30+05:30', false],
  ['America/New_York', '2026-08-10T09:20+05:30', '2026-08-10T09:40+05:30', false],
])('in %s what was due at %s is of another day at %s: %s', (zone, due, present, isOver) => {
  vi.stubEnv('TZ', zone);
  vi.useFakeTimers({ now: new Date(present) });
  expect(isOfAnotherDay(new Date(due).getTime())).toBe(isOver);
});
