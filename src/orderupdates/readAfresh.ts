import { hashKey, type QueryClient } from '@tanstack/react-query';
import { pause } from '../model';

/** The pause before each further attempt is twice as long as the last. Together they mostly take some three seconds. */
const MOST_ATTEMPTS = 7;
const FIRST_PAUSE_MS = 50;

/**
 * Refetches an entry, and answers whether it has got the broker's own answer. An event that is written meanwhile
 * cancels the request without a failure, and it is made again. While many orders fill, that happens often.
 */
export const readAfresh = async (
  cache: QueryClient,
  key: readonly unknown[],
  refetch: (options?: { cancelRefetch: boolean }) => unknown,
  firstPause = FIRST_PAUSE_MS,
): Promise<boolean> => {
  const hash = hashKey(key);
  let isRead: boolean | undefined;
  const stopListening = cache.getQueryCache().subscribe((event) => {
    if (event.type !== 'updated' || event.query.queryHash !== hash) return;
    const { action } = event;
    if (action.type === 'success' && !action.manual) isRead = true;
    if (action.type === 'error') isRead ??= false;
  });
  for (let attempt = 0; attempt < MOST_ATTEMPTS && isRead === undefined; attempt++) {
    if (attempt > 0) await pause(firstPause * 2 ** (attempt - 1));
    // Another reading may have brought the answer meanwhile. One under way began later than this, so it may go on.
    if (isRead === undefined) await refetch(attempt > 0 ? { cancelRefetch: false } : undefined);
  }
  stopListening();
  return isRead === true;
};
