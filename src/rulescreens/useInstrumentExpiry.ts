import { indexContractExpirationsKey } from '../model';
import { useCacheEntry } from '../model/page';

/** The contracts of every underlying. */
export const useInstrumentExpiry = () => useCacheEntry(indexContractExpirationsKey);
