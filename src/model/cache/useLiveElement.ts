import {
  type DataTag,
  hashKey,
  notifyManager,
  type QueryCacheNotifyEvent,
  type QueryClient,
  useQueryClient,
} from '@tanstack/react-query';
import { useEffectEvent, useLayoutEffect, useRef } from 'react';
import { perPage } from './perPage';

type Redraw = () => void;

const changes: QueryCacheNotifyEvent['type'][] = ['added', 'updated', 'removed'];

/** The elements that follow each cache entry, by the entry's hash. One listener to the cache serves them all. */
const followersOf = perPage((cache) => {
  const byHash = new Map<string, Set<Redraw>>();
  const due = new Set<Redraw>();
  const redrawDue = () => {
    const all = [...due];
    due.clear();
    for (const redraw of all) redraw();
  };
  cache.getQueryCache().subscribe(({ type, query }) => {
    const concerned = byHash.get(query.queryHash);
    if (!concerned || !changes.includes(type)) return;
    // Elements are redrawn together with the components that the change concerns, so that the page is laid out once.
    if (due.size === 0) notifyManager.schedule(redrawDue);
    for (const redraw of concerned) due.add(redraw);
  });
  return byHash;
});

const follow = (cache: QueryClient, hashes: string[], redraw: Redraw): (() => void) => {
  const byHash = followersOf(cache);
  for (const hash of hashes) byHash.set(hash, (byHash.get(hash) ?? new Set()).add(redraw));
  return () => {
    for (const hash of hashes) {
      const left = byHash.get(hash);
      left?.delete(redraw);
      if (left?.size === 0) byHash.delete(hash);
    }
  };
};

/**
 * An element that `draw` fills from the numbers in cache entries, without React. Hundreds of figures change with every
 * batch of prices, and drawing them as components would take several times as long.
 */
export const useLiveElement = (
  keys: readonly DataTag<readonly unknown[], number>[],
  draw: (element: HTMLElement, ...values: (number | undefined)[]) => void,
) => {
  const cache = useQueryClient();
  const element = useRef<HTMLElement>(null);
  const hashes = keys.map(hashKey);
  const redraw = useEffectEvent(() => {
    const read = (hash: string) => cache.getQueryCache().get<number>(hash)?.state.data;
    if (element.current) draw(element.current, ...hashes.map(read));
  });
  useLayoutEffect(() => {
    redraw();
    return follow(cache, hashes, () => redraw());
  });
  return element;
};

/** Changes the text but keeps its node, so that the browser need not build the text's box anew. */
export const writeText = (element: HTMLElement, text: string): void => {
  const node = element.firstChild;
  if (!node) element.append(text);
  else if (node.nodeValue !== text) node.nodeValue = text;
};
