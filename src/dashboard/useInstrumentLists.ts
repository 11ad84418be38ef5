import { useEffect, useEffectEvent, useState } from 'react';
import {
  getNearestExpiryKey,
  type InstrumentData,
  storedInstrumentExpiry,
  storedInstrumentName,
} from '../model';
import {
  getInstrumentData,
  getLocalStorageData,
  setLocalStorageData,
  useInstrumentStoreContext,
} from '../model/page';

/**
 * What the brokers list; nothing until it is loaded. Who has not chosen an underlying yet begins with the one whose
 * contract ends next.
 */
export const useInstrumentLists = (): InstrumentData | undefined => {
  const { setInstrumentName } = useInstrumentStoreContext();
  const [lists, setLists] = useState<InstrumentData>();

  const takeOver = useEffectEvent((loaded: InstrumentData) => {
    setLists(loaded);
    const nearest = getNearestExpiryKey(loaded.indexContractExpirations);
    if (!nearest || getLocalStorageData(storedInstrumentName)) return;
    // In this order: the store looks the expiry up as soon as it has the name.
    setLocalStorageData(storedInstrumentExpiry, nearest.expiry);
    setLocalStorageData(storedInstrumentName, nearest.key);
    setInstrumentName(nearest.key);
  });
  useEffect(() => {
    let isGone = false;
    void getInstrumentData().then((loaded) => {
      if (!isGone) takeOver(loaded);
    });
    return () => {
      isGone = true;
    };
  }, []);
  return lists;
};
