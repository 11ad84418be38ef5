import type { QueryClient } from '@tanstack/react-query';
import { type AtmValues, atmValuesKey } from '../../../marketdata';
import { findNearestMultiple, getInstrumentDetails, indexContractExpirationsKey } from '../../../model';

/** What the steps of a rule are worked out from. */
export interface StepMarket {
  atmValues: AtmValues;
  /** The lot size; that of the first contract when no expiry is named, and 0 while it is unknown. */
  lotOf: (underlying: string, expiry?: string) => number;
  /** Rounds up or down as the user has set it, and never below one lot. */
  toWholeLots: (quantity: number, lot: number) => number;
}

export const readStepMarket = (cache: QueryClient): StepMarket => ({
  atmValues: cache.getQueryData(atmValuesKey) ?? {},
  lotOf: (underlying, expiry) =>
    getInstrumentDetails(cache.getQueryData(indexContractExpirationsKey), underlying, expiry).LotSize,
  toWholeLots: (quantity, lot) => findNearestMultiple(cache, quantity, lot),
});
