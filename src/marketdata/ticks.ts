import { notifyManager, useQueryClient } from '@tanstack/react-query';
import { useMemo } from 'react';
import { useInstrumentStoreContext } from '../model/page';
import { useAtmValues } from './atm/useAtmValues';
import { feedIndexIds } from './feedIds';
import { isPrice, writeQuote } from './quotes';
import type { InstrumentId, MarketTick } from './records';
import { useSyntheticFuturesPrice } from './syntheticFuture';

/** Takes the new prices of one moment, when all of them stand in the quote cache. */
type TickHandler = (ticks: readonly MarketTick[]) => void;

let tickHandler: TickHandler | undefined;

/** Lets the rules follow the ticks of the primary account's feed, until the returned function is called. */
export const registerTickHandler = (handler: TickHandler): (() => void) => {
  tickHandler = handler;
  return () => {
    if (tickHandler === handler) tickHandler = undefined;
  };
};

let catchUp: (() => Promise<unknown>) | undefined;
/** The newest prices, while they wait for it. */
let held: { prices: Map<InstrumentId, number>; over: Promise<unknown> } | undefined;

/** Says what has to be known before the first prices after a lost line count. Answers what takes that back. */
export const registerCatchUp = (task: () => Promise<unknown>): (() => void) => {
  catchUp = task;
  return () => {
    if (catchUp === task) catchUp = undefined;
  };
};

/** For a feed whose line was lost: the positions may have been closed at the broker meanwhile. */
export const holdPrices = (): void => {
  if (held || !catchUp) return;
  const over = catchUp().finally(() => {
    held = undefined;
  });
  held = { prices: new Map(), over };
};

/**
 * What every feed does with its prices: each goes into the quote cache, that of an underlying into the ATM
 * picture as well, and then the rules see what is new. The screens hear of all of them together. The ATM picture
 * takes known prices, too: the first that the feed sends may be one that the page had asked for before.
 */
export const useTickRoutine = () => {
  const cache = useQueryClient();
  const { thirdPartyBroker } = useInstrumentStoreContext();
  const { updateAtmValue } = useAtmValues();
  const { refetch: refreshSyntheticFuture } = useSyntheticFuturesPrice();
  const underlyings = useMemo(
    () => new Map(Object.entries(feedIndexIds(thirdPartyBroker)).map(([underlying, id]) => [id, underlying])),
    [thirdPartyBroker],
  );

  const take = (prices: Iterable<readonly [InstrumentId, number]>): void =>
    notifyManager.batch(() => {
      const ticks: MarketTick[] = [];
      for (const [id, price] of prices) {
        if (!id || !isPrice(price)) continue;
        if (writeQuote(cache, id, price)) ticks.push({ ExchangeInstrumentID: id, LastTradedPrice: price });
        const underlying = underlyings.get(id);
        if (underlying) void updateAtmValue(underlying, { instrumentId: id, spotPrice: price });
      }
      refreshSyntheticFuture();
      if (ticks.length > 0) tickHandler?.(ticks);
    });
  return (prices: Iterable<readonly [InstrumentId, number]>): void => {
    const waiting = held;
    if (!waiting) {
      take(prices);
      return;
    }
    if (waiting.prices.size === 0) void waiting.over.then(() => take(waiting.prices));
    for (const [id, price] of prices) waiting.prices.set(id, price);
  };
};
