import type { QueryClient } from '@tanstack/react-query';
import { perPage, type TradingSymbol } from '../../../model';
import type { CountedOrder } from '../side/trackedOrder';

const createNews = <News extends unknown[]>() => {
  const listenersOn = perPage(() => new Set<(...news: News) => void>());
  return {
    /** Answers a function that ends the listening. */
    listen: (cache: QueryClient, listener: (...news: News) => void): (() => void) => {
      const listeners = listenersOn(cache).add(listener);
      return () => void listeners.delete(listener);
    },
    tell: (cache: QueryClient, ...news: News): void => {
      for (const listener of listenersOn(cache)) listener(...news);
    },
  };
};

/** News of every order that may close a position, as soon as it is decided, before it leaves. */
export const { listen: listenForExits, tell: tellOfExit } =
  createNews<[accountId: number, tradingSymbol: TradingSymbol]>();

/** News of every new story of an account. */
export const { listen: listenForStories, tell: tellOfStory } = createNews<[]>();

/** News of every entry as soon as it is decided, before it leaves. */
export const { listen: listenForEntries, tell: tellOfEntry } =
  createNews<[accountId: number, tradingSymbol: TradingSymbol, order: CountedOrder]>();
