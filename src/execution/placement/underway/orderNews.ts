import type { QueryClient } from '@tanstack/react-query';
import { perPage, type TradingSymbol } from '../../../model';
import type { CountedOrder } from '../side/trackedOrder';

const createNews = <News extends unknown[]>() => {
  const listenersOn = perPage(() => new Set<(...news: News) => void>());
  return {
    /** Answers what ends that. */
    listen: (cache: QueryClient, listener: (...news: News) => void): (() => void) => {
      const listeners = listenersOn(cache).add(listener);
      return () => void listeners.delete(listener);
    },
    tell: (cache: QueryClient, ...news: News): void => {
      for (const listener of listenersOn(cache)) listener(...news);
    },
  };
};

/** Every exit as soon as it is decided, before it leaves. */
export const { listen: listenForExits, tell: tellOfExit } =
  createNews<[accountId: number, tradingSymbol: TradingSymbol]>();

/** Every new story of an account. */
export const { listen: listenForStories, tell: tellOfStory } = createNews<[]>();

/** The same of every other order that counts. */
export const { listen: listenForEntries, tell: tellOfEntry } =
  createNews<[accountId: number, tradingSymbol: TradingSymbol, order: CountedOrder]>();
