import { useEffect, useEffectEvent } from 'react';
import {
  type ContractExpirations,
  getNearestExpiryKey,
  type InstrumentData,
  storedInstrumentExpiry,
  storedInstrumentName,
} from '../model';
import {
  getLocalStorageData,
  setLocalStorageData,
  useInstrumentStoreContext,
  useInstruments,
} from '../model/page';
import { useMissingLists } from './useMissingLists';

/**
 * The brokers' instrument lists; nothing until they are loaded. A user who has not chosen an underlying yet begins with
 * the one whose contract ends next.
 */
export const useInstrumentLists = (): InstrumentData | undefined => {
  const { setInstrumentName, primaryBroker } = useInstrumentStoreContext();
  const lists = useInstruments();
  useMissingLists(lists, primaryBroker);

  const chooseFirst = useEffectEvent((contracts: ContractExpirations) => {
    const nearest = getNearestExpiryKey(contracts);
    if (!nearest || getLocalStorageData(storedInstrumentName)) return;
    // In this order: the store looks the expiry up as soon as it has the name.
    setLocalStorageData(storedInstrumentExpiry, nearest.expiry);
    setLocalStorageData(storedInstrumentName, nearest.key);
    setInstrumentName(nearest.key);
  });
  useEffect(() => {
    if (lists) chooseFirst(lists.indexContractExpirations);
  }, [lists]);
  return lists;
};
