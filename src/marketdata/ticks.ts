import { notifyManager, useQueryClient } from '@tanstack/react-query';
import { useMemo } from 'react';
import { BrokersAlias } from '../model';
import { useInstrumentStoreContext } from '../model/page';
import { useAtmValues } from './atm/useAtmValues';
import { feedIndexIds } from './feedIds';
import { writeQuote } from './quotes';
import type { InstrumentId, MarketTick } from './records';
import { useSyntheticFuturesPrice } from './syntheticFuture';

/** Takes the ticks of the XTS feed one by one, with all that has to happen on each. */
export type XtsTickHandler = (tick: MarketTick) => void;

let xtsTickHandler: XtsTickHandler | undefined;

/** The rules take over the ticks of the XTS feed until the returned function is called. */
export const registerXtsTickHandler = (handler: XtsTickHandler): (() => void) => {
  xtsTickHandler = handler;
  return () => {
    if (xtsTickHandler === handler) xtsTickHandler = undefined;
  };
};

/**
 * What every feed does with its prices: each goes to the quote cache, that of an underlying into the ATM
 * picture as well. The screens hear of all of them together.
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

  return (prices: Iterable<readonly [InstrumentId, number]>): void => {
    const handler = thirdPartyBroker === BrokersAlias.XTS ? xtsTickHandler : undefined;
    notifyManager.batch(() => {
      for (const [id, price] of prices) {
        if (handler) {
          if (Number.isFinite(price) && price > 0)
            handler({ ExchangeInstrumentID: id, LastTradedPrice: price });
        } else if (writeQuote(cache, id, price)) {
          const underlying = underlyings.get(id);
          if (underlying) void updateAtmValue(underlying, { instrumentId: id, spotPrice: price });
        }
      }
      if (!handler) refreshSyntheticFuture();
    });
  };
};
