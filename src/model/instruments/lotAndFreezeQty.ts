import type { ContractExpirations } from '../records';
import { defaultContractExpirations, getInstrumentDetails } from './contracts';
import { InstrumentFreezeQty } from './underlyings';

/** Lot size and freeze quantity of an underlying's nearest contract; 0 each for one without contracts. */
export const getLotAndFreezeQty = (
  instrumentName: string,
  indexContractExpirations?: ContractExpirations | null,
): { lotSize: number; freezeQty: number } => {
  const contracts =
    indexContractExpirations && Object.keys(indexContractExpirations).length > 0
      ? indexContractExpirations
      : defaultContractExpirations;
  const { LotSize: lotSize, FreezeQty } = getInstrumentDetails(contracts, instrumentName);
  if (FreezeQty || !lotSize) return { lotSize, freezeQty: FreezeQty };
  const limit = InstrumentFreezeQty[instrumentName] ?? 0;
  return { lotSize, freezeQty: Math.floor(limit / lotSize) * lotSize };
};
