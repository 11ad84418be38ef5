import { hashKey, type QueryClient } from '@tanstack/react-query';

const MOST_ATTEMPTS = 3;

/**
 * Refetches an entry and answers whether the broker's own answer has come into it. An event that is written meanwhile
 * cancels the request without a failure: then it is made again.
 */
export const readAfresh = async (
  cache: QueryClient,
  key: readonly unknown[],
  refetch: () => unknown,
): Promise<boolean> => {
  const hash = hashKey(key);
  let isRead: boolean | undefined;
  const stopListening = cache.getQueryCache().subscribe((event) => {
    if (event.type !== 'updated' || event.query.queryHash !== hash) return;
    const { action } = event;
    if (action.type === 'success' && !action.manual) isRead = true;
    if (action.type === 'error') isRead ??= false;
  });
  for (let attempt = 0; attempt < MOST_ATTEMPTS && isRead === undefined; attempt++) await refetch();
  stopListening();
  return isRead === true;
};
