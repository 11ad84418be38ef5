import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { readQuote } from '../../marketdata';
import type { BrokersAlias, InstrumentId, TradingSymbol } from '../../model';
import { getInstrumentData, instrumentsOf } from '../../model/page';

/** Loads the instrument list once, and then gives ids and last prices of options by their symbols without a wait. */
export const optionPrices = async (cache: QueryClient, brokerKind: BrokersAlias) => {
  const list = instrumentsOf(await getInstrumentData(), brokerKind);
  const idOf = (symbol: TradingSymbol): InstrumentId | undefined => {
    const row = list.bySymbol(symbol);
    return row ? list.idOf(row) : undefined;
  };
  const priceOf = (symbol: TradingSymbol): number | undefined => {
    const id = idOf(symbol);
    return id ? readQuote(cache, id) : undefined;
  };
  return { idOf, priceOf };
};

/** Says why a level or a band has not been stored. */
export const tellPriceMissing = (price: 'ATM' | 'SPOT' | 'SYNT_FUT' | 'option'): void =>
  void enqueueSnackbar(`Current ${price} price not available. Please wait for data.`, { variant: 'error' });
