import type { QueryClient } from '@tanstack/react-query';
import type { InstrumentId, StoredKey } from '../../../model';
import { readList } from '../../../model/page';
import { keepStored } from '../../../orderupdates/page';
import { replaceStoredLines } from '../../descriptions';
import { rollingRulesKey, straddleRulesKey, strangleRulesKey } from '../../keys';
import type { RollingRule } from '../../records';
import { storedRollingRules, storedStraddleRules, storedStrangleRules } from '../../storedKeys';
import { selectedContractName } from '../contractOfRule';
import { readStrikeKey } from '../heldPositions';
import { type BandKind, type BandRule, bandKeyOf, describeBandRule, strikesOf } from './bandRules';

/** The straddle, strangle and rolling rules of one underlying, in cache and storage. */

const placeOf = (kind: BandKind, indexId: InstrumentId) => ({
  key: (kind === 'Straddle' ? straddleRulesKey : strangleRulesKey)(indexId) as never,
  stored: (kind === 'Straddle' ? storedStraddleRules : storedStrangleRules)(indexId) as StoredKey<BandRule[]>,
});

export const readBandRules = (cache: QueryClient, kind: BandKind, indexId: InstrumentId) => {
  const { key, stored } = placeOf(kind, indexId);
  return readList<BandRule>(cache, key, stored);
};

/** Changes rules and their lines, which armed rules alone have. A new rule belongs to the selected contract. */
export const changeBandRules = (
  cache: QueryClient,
  kind: BandKind,
  indexId: InstrumentId,
  change: (rules: readonly BandRule[]) => BandRule[],
): void => {
  const { key: queryKey, stored } = placeOf(kind, indexId);
  const selected = selectedContractName(cache);
  const rules = change(readBandRules(cache, kind, indexId)).map((rule) => {
    const isOfUnderlying = selected?.startsWith(`${readStrikeKey(strikesOf(rule).CE).underlying} `);
    return { ...rule, contract: rule.contract ?? (isOfUnderlying ? selected : undefined) };
  });
  cache.setQueryData<BandRule[]>(queryKey, rules as never);
  keepStored(stored, rules);
  const lines = rules
    .filter(({ isApplied }) => !isApplied)
    .map((rule) => ({ desc: describeBandRule(rule), queryKey, strike: bandKeyOf(rule) }));
  replaceStoredLines(cache, (line) => String(line.queryKey) === String(queryKey), lines);
};

export const readRollingRules = (cache: QueryClient, indexId: InstrumentId) =>
  readList<RollingRule>(cache, rollingRulesKey(indexId), storedRollingRules(indexId));

export const changeRollingRules = (
  cache: QueryClient,
  indexId: InstrumentId,
  change: (rules: readonly RollingRule[]) => RollingRule[],
): void => {
  const rules = change(readRollingRules(cache, indexId));
  cache.setQueryData(rollingRulesKey(indexId), rules.length > 0 ? rules : null);
  keepStored(storedRollingRules(indexId), rules);
};

type Scope = Pick<RollingRule, 'derivativeType' | 'transType'>;

/** A list holds one rule for each option type and side. */
export const hasSameScope = (one: Scope, other: Scope): boolean =>
  one.derivativeType === other.derivativeType && one.transType === other.transType;
