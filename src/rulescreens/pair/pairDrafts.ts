import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { atmValuesKey } from '../../marketdata';
import { generateId, marked, type PairRule, type PairRuleLeg } from '../../rules';
import { computePairDiffValue, pairRules } from '../../rules/page';
import { type PairErrors, validatePairRule } from './validatePairRule';

export const INDICES = ['NIFTY', 'SENSEX'] as const;

export const newPairLeg = (): PairRuleLeg => ({
  id: generateId(),
  symbol: 'NIFTY',
  orderSide: 'SELL',
  strike: 'ATM',
  quantity: 0,
  derivativeType: 'CE',
});

export const newPairRule = (): PairRule =>
  marked({
    id: generateId(),
    predictedAtm: 0,
    predictedSymbol: 'NIFTY' as const,
    multiplier: 1,
    entryPrice: 0,
    positions: [newPairLeg()],
    activePositions: [],
    averagePositions: [],
    bookProfit: false,
    avgQty: 'A 100',
  });

/** Another rule with the same levels and legs, which has not entered. */
export const copyPairRule = ({ lastAveragePrice: _, ...rule }: PairRule): PairRule =>
  marked({
    ...rule,
    id: generateId(),
    isEntryDone: false,
    entryCount: 0,
    averageCount: 0,
    activePositions: [],
    averagePositions: [],
  });

export const storedPairRule = (cache: QueryClient, id: string): PairRule | undefined =>
  pairRules.read(cache).find((rule) => rule.id === id);

export const errorsNow = (cache: QueryClient, rule: PairRule): PairErrors =>
  validatePairRule(rule, computePairDiffValue(rule, cache.getQueryData(atmValuesKey) ?? {}));

/** The contracts whose straddles a pair rule compares now. */
export const contractsNow = (cache: QueryClient): string[] =>
  INDICES.map((index) => `${index} ${cache.getQueryData(atmValuesKey)?.[index]?.expiryDate}`);

/** Refuses to go on with a rule that has entered meanwhile, because the screen's copy of it lacks its open legs. */
export const refuseIfEntered = (stored: PairRule | undefined): boolean => {
  if (stored?.isEntryDone) enqueueSnackbar('Rule has already entered', { variant: 'error' });
  return Boolean(stored?.isEntryDone);
};
