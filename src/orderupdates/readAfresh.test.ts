import { QueryClient, QueryObserver } from '@tanstack/react-query';
import { expect, it, vi } from 'vitest';
import { pause } from '../model';
import { overwrite } from './cacheWrites';
import { readAfresh } from './readAfresh';

it('reads a book after all whose request is cancelled by one event after the other', async () => {
  const cache = new QueryClient();
  const queryKey = ['orders'];
  const queryFn = () => pause(40).then(() => 'of the broker');
  const observer = new QueryObserver<unknown>(cache, { queryKey, queryFn, initialData: 'old' });
  const reading = readAfresh(cache, queryKey, () => observer.refetch());
  for (let event = 0; event < 12; event++) {
    await pause(20);
    overwrite(cache, queryKey as never, event as never);
  }
  expect(await reading).toBe(true);
  expect(cache.getQueryData(queryKey)).toBe('of the broker');
});

it('makes one request again for all who read a book, when an event has cancelled it', async () => {
  const cache = new QueryClient();
  const queryKey = ['orders'];
  const ask = vi.fn(() => pause(40).then(() => 'of the broker'));
  const observer = new QueryObserver<unknown>(cache, { queryKey, queryFn: ask, initialData: 'old' });
  const readings = Array.from({ length: 5 }, () => readAfresh(cache, queryKey, observer.refetch));
  ask.mockClear();
  overwrite(cache, queryKey as never, 'event' as never);
  expect(await Promise.all(readings)).toEqual(Array(5).fill(true));
  expect(ask).toHaveBeenCalledOnce();
});
