import {
  type ContractExpirations,
  defaultContractExpirations,
  getInstrumentDetails,
  InstrumentFreezeQty,
} from '../../model';
import type { AutoMultiplierDetails, AutoMultipliers } from '../records';

/** Used for an index that neither the contracts nor the freeze table know. */
const lastResort = {
  NIFTY: { lotSize: 25, freezeQty: 1800 },
  SENSEX: { lotSize: 10, freezeQty: 1000 },
};

/**
 * Copy multipliers that size a family account's orders like its funds against the primary's. `mode` says
 * whether a quantity that is no whole number of lots goes down or up.
 */
export const getAutoMultipliers = (
  primaryFunds: number | string,
  secondaryFunds: number | string,
  contracts: ContractExpirations | null | undefined,
  mode: 'lower' | 'upper' = 'lower',
): AutoMultipliers => {
  const primary = Number(primaryFunds) || 0;
  const secondary = Number(secondaryFunds) || 0;
  const table = contracts && Object.keys(contracts).length > 0 ? contracts : defaultContractExpirations;

  const sizeOf = (index: keyof typeof lastResort): AutoMultiplierDetails => {
    const contract = getInstrumentDetails(table, index);
    const lotSize = contract.LotSize || lastResort[index].lotSize;
    const freezeQty = contract.FreezeQty || InstrumentFreezeQty[index] || lastResort[index].freezeQty;
    if (primary <= 0 || secondary <= 0 || lotSize <= 0 || freezeQty <= 0) {
      return { lotSize, freezeQty, lots: 0, qty: 0, multiplier: 0, theoreticalQty: 0 };
    }
    // Divided last: a ratio rounded first could make 7 lots out as 7.000000000000001.
    const fittingLots = (freezeQty * secondary) / (primary * lotSize);
    const lots = mode === 'upper' ? Math.ceil(fittingLots) : Math.floor(fittingLots);
    const qty = lots * lotSize;
    return {
      lotSize,
      freezeQty,
      lots,
      qty,
      multiplier: Number((qty / freezeQty).toFixed(4)),
      theoreticalQty: (freezeQty * secondary) / primary,
    };
  };

  const niftyDetails = sizeOf('NIFTY');
  const sensexDetails = sizeOf('SENSEX');
  return {
    multiplier: sensexDetails.multiplier,
    niftyMultiplier: niftyDetails.multiplier,
    sensexMultiplier: sensexDetails.multiplier,
    ratio: primary > 0 ? secondary / primary : 0,
    niftyDetails,
    sensexDetails,
  };
};
