import type { QueryClient } from '@tanstack/react-query';

/** Keeps a module's state for each page, beside the page's cache. The first call creates it; it ends with the page. */
export const perPage = <State extends object>(
  create: (cache: QueryClient) => State,
): ((cache: QueryClient) => State) => {
  const pages = new WeakMap<QueryClient, State>();
  return (cache) => {
    const known = pages.get(cache);
    if (known) return known;
    const state = create(cache);
    pages.set(cache, state);
    return state;
  };
};
