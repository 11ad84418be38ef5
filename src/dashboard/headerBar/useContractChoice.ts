import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useEffect, useEffectEvent } from 'react';
import {
  storedHedgeDistance,
  storedInstrumentExpiry,
  storedInstrumentName,
  storedOrderQuantity,
} from '../../model';
import { setLocalStorageData, useInstrumentStoreContext, useOrderStoreContext } from '../../model/page';
import { logInfo } from '../../shell/logging/page';
import { defaultsFor, reasonToStay } from './changeInstrument';

/** Keys that choose an underlying, together with Alt. */
const shortcuts: Readonly<Record<string, string>> = { n: 'NIFTY', s: 'SENSEX' };

/** Changes the underlying and the contract that the whole page trades, unless a rule is about to trade them. */
export const useContractChoice = () => {
  const cache = useQueryClient();
  const store = useInstrumentStoreContext();
  const { setHedgeDistance, setOrderQuantity } = useOrderStoreContext();

  const mayChange = (): boolean => {
    const reason = reasonToStay(cache);
    if (reason) enqueueSnackbar(reason, { variant: 'warning' });
    return !reason;
  };

  const changeInstrument = (instrumentName: string) => {
    if (!mayChange()) return;
    const { expiry, quantity, hedgeDistance } = defaultsFor(
      cache,
      instrumentName,
      store.indexContractExpirations,
    );
    setLocalStorageData(storedInstrumentName, instrumentName);
    setLocalStorageData(storedInstrumentExpiry, expiry);
    setLocalStorageData(storedHedgeDistance, hedgeDistance);
    setLocalStorageData(storedOrderQuantity, quantity);
    store.setInstrumentName(instrumentName);
    store.setInstrumentExpiry(expiry);
    setHedgeDistance(hedgeDistance);
    setOrderQuantity(quantity);
    logInfo('User Action Change Instrument', { instrumentName, broker: store.primaryBroker.brokerName });
  };

  const changeExpiry = (instrumentExpiry: string) => {
    if (!mayChange()) return;
    const { instrumentName, primaryBroker } = store;
    logInfo('User Action Change Expiry', {
      instrumentName,
      instrumentExpiry,
      brokerName: primaryBroker.brokerName,
    });
    store.setInstrumentExpiry(instrumentExpiry);
    setLocalStorageData(storedInstrumentExpiry, instrumentExpiry);
  };

  const onKey = useEffectEvent((event: KeyboardEvent) => {
    const underlying = event.altKey && shortcuts[event.key.toLowerCase()];
    // The bar may be on the page twice. Then the first one has already changed the underlying.
    if (!underlying || event.defaultPrevented) return;
    event.preventDefault();
    changeInstrument(underlying);
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => onKey(event);
    window.addEventListener('keydown', listen);
    return () => window.removeEventListener('keydown', listen);
  }, []);

  return { changeInstrument, changeExpiry };
};
