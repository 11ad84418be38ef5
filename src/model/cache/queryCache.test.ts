// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { createQueryCache } from './queryCache';

test('a page whose window is minimised asks again, too', async () => {
  vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('hidden');
  const ask = vi.fn().mockRejectedValueOnce(new Error('No answer')).mockResolvedValue('books');
  const reading = createQueryCache().fetchQuery({
    queryKey: ['books'],
    queryFn: ask,
    retry: 1,
    retryDelay: 0,
  });
  await expect(Promise.race([reading, new Promise((late) => setTimeout(late, 500))])).resolves.toBe('books');
});
