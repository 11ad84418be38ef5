import {
  type ContractExpirations,
  getInstrumentDetails,
  getNearestExpiryKey,
  InstrumentIntervals,
  InstrumentLotSize,
  setting,
} from '../../model';
import type { UserSettings } from '../../model/user/records';

/** The quantity that a user wants for every order in an underlying, whatever its lot. */
const ownQuantity: Partial<Record<string, 'nifty_default_qty' | 'sensex_default_qty'>> = {
  NIFTY: 'nifty_default_qty',
  SENSEX: 'sensex_default_qty',
};

/** Counts when a login is quicker than the instrument files: without a start, the first sales would go unhedged. */
const UNTIL_FILES_COME = { key: 'NIFTY', expiry: '' };

/** What trading starts with: the contract that expires next, its quantity and hedge; null when all have expired. */
export const orderEntryStart = (contracts: ContractExpirations = {}, settings: UserSettings) => {
  const hasFiles = Object.keys(contracts).length > 0;
  const contract = hasFiles ? getNearestExpiryKey(contracts) : UNTIL_FILES_COME;
  if (!contract) return null;
  const { key: instrumentName, expiry } = contract;
  const quantityKey = ownQuantity[instrumentName];
  const { LotSize } = getInstrumentDetails(contracts, instrumentName, expiry);
  const lot = LotSize || InstrumentLotSize[instrumentName] || 0;
  return {
    instrumentName,
    instrumentExpiry: expiry,
    hedgeFlag: setting(settings, 'is_hedge'),
    hedgeDistance: (InstrumentIntervals[instrumentName] ?? 0) * setting(settings, 'hedge_interval'),
    orderQuantity:
      (quantityKey && setting(settings, quantityKey)) || lot * setting(settings, 'lot_multiplier'),
  };
};
