import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useState } from 'react';
import { allowedQuantity, getInstrumentDetails, setting, storedOrderQuantity } from '../../model';
import {
  setLocalStorageData,
  useInstrumentStoreContext,
  useOrderStoreContext,
  useWhenChanged,
} from '../../model/page';
import { useUserSettings } from '../../shell/account/page';

const PAUSE_MS = 1500;

/** Keeps the order quantity to whole lots and to the user's maximum, as soon as it has not changed for a moment. */
export const useWholeLots = (): void => {
  const cache = useQueryClient();
  const { indexContractExpirations, instrumentName, instrumentExpiry } = useInstrumentStoreContext();
  const { orderQuantity, setOrderQuantity } = useOrderStoreContext();
  const maximum = setting(useUserSettings().data, 'max_quantity');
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
  // A new lot size also changes what whole lots are, and a lower maximum counts for the next order.
  useWhenChanged([settled, lot, maximum], () => round());
};
