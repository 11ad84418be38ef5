import { notifyManager, useQueryClient } from '@tanstack/react-query';
import { useMemo } from 'react';
import { useInstrumentStoreContext } from '../model/page';
import { useAtmUpdate } from './atm/useAtmValues';
import { feedIndexIds } from './feedIds';
import { beforeFedPrices, waitingPrices as waiting } from './line/priceLine';
import { notePriceMove } from './priceMoves';
import { isPrice, writeQuote } from './quotes';
import type { InstrumentId, MarketTick } from './records';
import { useSyntheticFutureRefresh } from './syntheticFuture';
import { tellRules } from './tickHandler';

type Prices = Iterable<readonly [InstrumentId, number]>;

/**
 * What every feed does with its prices: each goes into the quote cache, that of an underlying also into the ATM
 * picture, and then the rules see what is new. The screens are told of all at once. The ATM picture takes known prices
 * as well, because the page may have asked for a price before the feed first sends it.
 */
export const useTickRoutine = () => {
  const cache = useQueryClient();
  const { thirdPartyBroker } = useInstrumentStoreContext();
  const updateAtmValue = useAtmUpdate();
  const refreshSyntheticFuture = useSyntheticFutureRefresh();
  const underlyings = useMemo(
    () => new Map(Object.entries(feedIndexIds(thirdPartyBroker)).map(([underlying, id]) => [id, underlying])),
    [thirdPartyBroker],
  );

  const take = (prices: Prices): void =>
    notifyManager.batch(() => {
      const ticks: MarketTick[] = [];
      for (const [id, price] of prices) {
        if (!id || !isPrice(price)) continue;
        if (writeQuote(cache, id, price)) ticks.push({ ExchangeInstrumentID: id, LastTradedPrice: price });
        const underlying = underlyings.get(id);
        if (underlying) void updateAtmValue(underlying, { instrumentId: id, spotPrice: price });
      }
      if (ticks.length > 0) notePriceMove();
      refreshSyntheticFuture();
      tellRules(ticks);
    });
  const takeWaiting = () => {
    const prices = [...waiting];
    waiting.clear();
    take(prices);
  };
  return (prices: Prices): void => {
    const isDue = beforeFedPrices();
    if (!isDue) {
      take(prices);
      return;
    }
    if (waiting.size === 0) void isDue.then(takeWaiting);
    for (const [id, price] of prices) waiting.set(id, price);
  };
};
