import type { QueryClient } from '@tanstack/react-query';

/** What code keeps for a page beside its cache: made when it is first asked for, and gone with the page. */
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
