import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useRef, useState } from 'react';
import { allowedQuantity, getInstrumentDetails, setting, storedOrderQuantity } from '../../model';
import { setLocalStorageData, useInstrumentStoreContext, useOrderStoreContext } from '../../model/page';
import { useUserSettings } from '../../shell/account/page';
import { leaveEmpty, QuantityField, useQuantityLimit } from '../../trading/page';

const STORE_PAUSE_MS = 300;
const NOTICE_PAUSE_MS = 100;

/** The number of units that every order of the chain starts from. */
export const OrderQuantity = () => {
  const cache = useQueryClient();
  const { indexContractExpirations, instrumentName, instrumentExpiry } = useInstrumentStoreContext();
  const { orderQuantity, setOrderQuantity } = useOrderStoreContext();
  const { data: settings } = useUserSettings();
  const isAllowed = useQuantityLimit();
  const lot = getInstrumentDetails(indexContractExpirations, instrumentName, instrumentExpiry).LotSize;

  /** Null until the user types, and again once he has left the field: then it shows the quantity that orders take. */
  const [typed, setTyped] = useState<string | null>(null);
  const waiting = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(waiting.current), []);

  const store = (quantity: number) => {
    setOrderQuantity(quantity);
    setLocalStorageData(storedOrderQuantity, quantity);
  };
  const handleQuantityInput = (text: string) => {
    const quantity = Number(text);
    if (text !== '' && (!(quantity >= 0) || !isAllowed(quantity, NOTICE_PAUSE_MS))) return;
    setTyped(text);
    clearTimeout(waiting.current);
    if (quantity > 0) waiting.current = setTimeout(() => store(quantity), STORE_PAUSE_MS);
  };
  const leave = () => {
    if (typed === null) return;
    clearTimeout(waiting.current);
    const quantity = Number(typed);
    if (!(quantity > 0)) leaveEmpty();
    // The trader may order at once after he has left the field, and only with whole lots does the family get its share.
    else if (isAllowed(quantity, 0)) store(lot ? allowedQuantity(cache, quantity, lot) : quantity);
    setTyped(null);
  };

  return (
    <QuantityField
      label="Quantity"
      value={typed ?? String(orderQuantity || '')}
      lotSize={lot || 1}
      max={setting(settings, 'max_quantity') ?? undefined}
      onEdit={handleQuantityInput}
      onFocus={({ target }) => target.select()}
      onBlur={leave}
      sx={{ width: 96 }}
    />
  );
};
