import { QueryClient, QueryObserver } from '@tanstack/react-query';
import { expect, it } from 'vitest';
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
