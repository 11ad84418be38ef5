import { type DataTag, useQuery } from '@tanstack/react-query';
import { equilibriumPriceKey, type InstrumentId, openInterestKey, quoteKey } from '../marketdata';
import { positionsStoryKey } from '../orderupdates';
import {
  isUpdatedRollingKey,
  priceDiffRulesKey,
  ruleDescriptionsKey,
  storedRuleDescriptions,
  storedTimeBasedEntryRules,
  timeBasedEntryRulesKey,
} from '../rules';
import { noop } from './noop';
import { getStoredValue } from './storage';

/**
 * Follows a cache entry that nothing loads. `initial` gives its value at the first reading; entries that storage
 * mirrors take the stored value there.
 */
export const useCacheEntry = <Value>(key: DataTag<readonly unknown[], Value>, initial?: () => Value) =>
  useQuery<Value, Error, Value, readonly unknown[]>({
    queryKey: key,
    queryFn: noop,
    staleTime: 0,
    ...(initial && { initialData: initial as never }),
  });

/** The last price. */
export const useContractQuote = (instrumentId: InstrumentId) => useCacheEntry(quoteKey(instrumentId));

/** Open interest, by the option's trading symbol. */
export const useContractOI = (tradingSymbol: string) => useCacheEntry(openInterestKey(tradingSymbol));

/** The equilibrium price of the closing session, by underlying. */
export const useContractIEP = (underlying: string) => useCacheEntry(equilibriumPriceKey(underlying));

export const usePriceDiffRules = () => useCacheEntry(priceDiffRulesKey);

export const useIsUpdateRolling = () => useCacheEntry(isUpdatedRollingKey);

export const useRulesDesc = () =>
  useCacheEntry(ruleDescriptionsKey, () => {
    const stored = getStoredValue(storedRuleDescriptions);
    return Array.isArray(stored) ? stored : [];
  });

export const useTimeRule = () =>
  useCacheEntry(timeBasedEntryRulesKey, () => getStoredValue(storedTimeBasedEntryRules) ?? []);

/** An account's positions, as its order-update stream writes them; nothing while they are not known yet. */
export const usePositionStories = (accountId: number) => useCacheEntry(positionsStoryKey(accountId));
