import { useQueryClient } from '@tanstack/react-query';
import { useCustomBuy, useCustomSell, useExitMultiplePositions } from '../../execution/page';
import { useContractQuotes } from '../../marketdata/page';
import { userSettingsKey } from '../../model';
import { useInstrumentStoreContext, useOrderStoreContext } from '../../model/page';
import type { TickPage } from './tickPage';

/** Gives the rules what they use of the page, with the settings of the moment at which they ask. */
export const useTickPage = (): (() => TickPage) => {
  const cache = useQueryClient();
  const { primaryBroker: primary } = useInstrumentStoreContext();
  const { orderQuantity } = useOrderStoreContext();
  const { mutateAsync: buy } = useCustomBuy(true);
  const { mutateAsync: sell } = useCustomSell(true);
  const { mutateAsync: placeLegs } = useExitMultiplePositions();
  const { mutateAsync: fetchQuote } = useContractQuotes();
  return () => {
    const settings = cache.getQueryData(userSettingsKey) ?? {};
    return { cache, settings, primary, orderQuantity, buy, sell, placeLegs, fetchQuote };
  };
};
