import {
  type ContractExpirations,
  getInstrumentDetails,
  getNearestExpiryKey,
  InstrumentIntervals,
  setting,
} from '../../model';
import type { UserSettings } from '../../model/user/records';

/** The quantity that a user wants for every order in an underlying, whatever its lot. */
const ownQuantity: Partial<Record<string, 'nifty_default_qty' | 'sensex_default_qty'>> = {
  NIFTY: 'nifty_default_qty',
  SENSEX: 'sensex_default_qty',
};

/** With what a user starts to trade: the contract that expires next, its quantity and hedge; null without one. */
export const orderEntryStart = (contracts: ContractExpirations | undefined, settings: UserSettings) => {
  const contract = getNearestExpiryKey(contracts);
  if (!contract) return null;
  const { key: instrumentName, expiry } = contract;
  const quantityKey = ownQuantity[instrumentName];
  return {
    instrumentName,
    instrumentExpiry: expiry,
    hedgeFlag: setting(settings, 'is_hedge'),
    hedgeDistance: (InstrumentIntervals[instrumentName] ?? 0) * setting(settings, 'hedge_interval'),
    orderQuantity:
      (quantityKey && setting(settings, quantityKey)) ||
      getInstrumentDetails(contracts, instrumentName, expiry).LotSize * setting(settings, 'lot_multiplier'),
  };
};
