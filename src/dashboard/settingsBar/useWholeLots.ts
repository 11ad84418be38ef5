import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useState } from 'react';
import { allowedQuantity, getInstrumentDetails, storedOrderQuantity } from '../../model';
import {
  setLocalStorageData,
  useInstrumentStoreContext,
  useOrderStoreContext,
  useWhenChanged,
} from '../../model/page';

const PAUSE_MS = 1500;

/** Rounds the order quantity to whole lots as soon as it has not changed for a moment. */
export const useWholeLots = (): void => {
  const cache = useQueryClient();
  const { indexContractExpirations, instrumentName, instrumentExpiry } = useInstrumentStoreContext();
  const { orderQuantity, setOrderQuantity } = useOrderStoreContext();
  const [settled, setSettled] = useState(orderQuantity);

  useEffect(() => {
    const timer = setTimeout(() => setSettled(orderQuantity), PAUSE_MS);
    return () => clearTimeout(timer);
  }, [orderQuantity]);

  const lot = getInstrumentDetails(indexContractExpirations, instrumentName, instrumentExpiry).LotSize;
  const round = useEffectEvent(() => {
    // A change of the underlying may have brought another quantity just now, which has a pause of its own.
    if (!lot || settled !== orderQuantity) return;
    const allowed = allowedQuantity(cache, settled, lot);
    setOrderQuantity(allowed);
    // Now the same number typed once more counts as a change again.
    setSettled(allowed);
    setLocalStorageData(storedOrderQuantity, allowed);
  });
  // A new lot size also changes what whole lots are.
  useWhenChanged([settled, lot], () => round());
};
