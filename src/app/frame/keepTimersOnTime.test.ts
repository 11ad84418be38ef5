// @vitest-environment jsdom
import { expect, it, vi } from 'vitest';
import { keepTimersOnTime } from './keepTimersOnTime';

it('lets the timers of a hidden tab run on time, though its browser holds them back', () => {
  let now = 0;
  let id = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => now);
  const held = new Map<number, () => void>();
  const hold = vi.fn((callback: () => void) => {
    held.set(++id, callback);
    return id;
  });
  for (const name of ['setTimeout', 'setInterval']) vi.stubGlobal(name, hold);
  for (const name of ['clearTimeout', 'clearInterval'])
    vi.stubGlobal(name, (stopped: number) => held.delete(stopped));
  let beat = () => {};
  class StandInWorker {
    set onmessage(hear: () => void) {
      beat = hear;
    }
  }
  vi.stubGlobal('Worker', StandInWorker);
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  keepTimersOnTime();

  const ran: string[] = [];
  const beatAt = (time: number) => {
    now = time;
    beat();
    return ran.splice(0);
  };
  setTimeout((text: string) => ran.push(text), 2000, 'late');
  setTimeout(() => {
    ran.push('early');
    clearTimeout(stopped);
  }, 1000);
  const stopped = setTimeout(() => ran.push('stopped'), 1500);
  const interval = setInterval(() => ran.push('each second'), 1000);
  expect(beatAt(900)).toEqual([]);
  expect(beatAt(2000)).toEqual(['early', 'each second', 'late']);
  expect(beatAt(2100)).toEqual([]);

  // The timers that the browser lets run at last have run already.
  for (const callback of held.values()) callback();
  expect(ran).toEqual([]);
  expect(beatAt(3000)).toEqual(['each second']);
  hidden.mockReturnValue(false);
  expect(beatAt(4000)).toEqual([]);
  for (const callback of held.values()) callback();
  expect(ran.splice(0)).toEqual(['each second']);
  clearInterval(interval);
  hidden.mockReturnValue(true);
  expect(beatAt(6000)).toEqual([]);
});
