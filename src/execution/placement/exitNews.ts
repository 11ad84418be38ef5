import type { QueryClient } from '@tanstack/react-query';
import type { TradingSymbol } from '../../model';

type ExitListener = (accountId: number, tradingSymbol: TradingSymbol) => void;

const listeners = new WeakMap<QueryClient, Set<ExitListener>>();

/** Calls the listener with every exit as soon as it is decided, before it leaves. Answers what ends that. */
export const listenForExits = (cache: QueryClient, listener: ExitListener): (() => void) => {
  const known = listeners.get(cache) ?? new Set();
  listeners.set(cache, known.add(listener));
  return () => void known.delete(listener);
};

export const tellOfExit = (cache: QueryClient, accountId: number, tradingSymbol: TradingSymbol): void => {
  for (const listener of listeners.get(cache) ?? []) listener(accountId, tradingSymbol);
};
