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

  return (prices: Iterable<readonly [InstrumentId, number]>): void =>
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
};
