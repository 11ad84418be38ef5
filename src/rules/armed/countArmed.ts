import type { QueryClient } from '@tanstack/react-query';
import { accountSlTargetKey } from '../../execution';
import {
  type BrokerAccount,
  brokerAccountsKey,
  type InstrumentId,
  isValidValue,
  type PositionsStoryRow,
  positionsStoryKey,
  primaryBrokerKey,
  setting,
  takesPart,
  userSettingsKey,
} from '../../model';
import { getStoredValue, readList } from '../../model/page';
import { type SpotWiseSlTargetEntry, spotWiseSlTargetKey, storedSpotWiseSlTarget } from '../../orderupdates';
import { readSlTarget } from '../../orderupdates/page';
import { readDescriptions } from '../descriptions';
import { readAtmLevel } from '../engines/atmLimits/atmLevels';
import { steppingLists } from '../engines/steps/ruleSteps';
import { autoDeltaRuleKey, mtmMultiplierRulesKey, mtmSlTargetKey, rulesOfKindKey } from '../keys';
import { storedMtmRecord } from '../mtm/mtmRecords';
import { type LimitKind, ROLLING_OPTIONS, type RollingRule } from '../records';
import { atmEntryRules, multilegRules, timeBasedEntryRules } from '../ruleLists';
import { storedAutoDeltaRule, storedMtmMultiplierRules } from '../storedKeys';

const limitKinds: readonly LimitKind[] = ['SL', 'Target'];

export const openRows = (cache: QueryClient, accountId: number): PositionsStoryRow[] =>
  (cache.getQueryData(positionsStoryKey(accountId))?.data ?? []).filter(
    ({ netQuantity }) => netQuantity !== 0,
  );

/** Those of one of the primary's options, on its own price or on that of the underlying. */
export const levelsOf = (cache: QueryClient, kind: 'sl' | 'target', id: InstrumentId): number => {
  const onSpot = readList<SpotWiseSlTargetEntry>(cache, spotWiseSlTargetKey, storedSpotWiseSlTarget).filter(
    ({ type, instrumentId }) => type.toLowerCase() === kind && instrumentId === id,
  );
  return onSpot.length + (isValidValue(readSlTarget(cache, kind, id)?.value) ? 1 : 0);
};

const countLevels = (cache: QueryClient, kind: 'sl' | 'target'): number => {
  const primary = cache.getQueryData(primaryBrokerKey);
  const open = primary ? openRows(cache, primary.id) : [];
  return open.reduce((sum, { instrumentId }) => sum + levelsOf(cache, kind, instrumentId), 0);
};

const countMtmLimits = (cache: QueryClient): number =>
  limitKinds.filter((kind) => {
    const record = cache.getQueryData(mtmSlTargetKey(kind)) ?? storedMtmRecord(kind);
    return isValidValue(record?.value);
  }).length;

/** The family trades no paper. */
const countAccountLimits = (cache: QueryClient): number => {
  if (setting(cache.getQueryData(userSettingsKey), 'isPaperMode')) return 0;
  const family = (cache.getQueryData(brokerAccountsKey)?.data ?? []).filter(
    (account) => takesPart(account) && account.role !== 'primary',
  );
  const limits = family.map(({ id }) => cache.getQueryData(accountSlTargetKey(id)));
  return limits.flatMap((each) => [each?.sl, each?.target]).filter(isValidValue).length;
};

/** The two bands of a half interval are one rule to the trader. */
const rollingRules = (cache: QueryClient) => {
  const lists = cache.getQueriesData<RollingRule[] | null>({ queryKey: rulesOfKindKey('Rolling') });
  return new Set(
    lists
      .flatMap(([, rules]) => rules ?? [])
      .map((rule) =>
        rule.selectedRollingOption === ROLLING_OPTIONS.HALF_INTERVAL ? rule.instrumentName : rule,
      ),
  );
};

/** As many as the lists of active rules show. */
const countRules = (cache: QueryClient): number => {
  const autoDelta = cache.getQueryData(autoDeltaRuleKey) ?? getStoredValue(storedAutoDeltaRule);
  return [
    ...atmEntryRules.read(cache).filter(({ atmEntryPrice }) => atmEntryPrice),
    ...multilegRules.read(cache).filter(({ atmEntryPrice }) => atmEntryPrice),
    ...timeBasedEntryRules.read(cache).filter(({ isApplied }) => !isApplied),
    ...rollingRules(cache),
    ...(autoDelta ? [autoDelta] : []),
    ...readList(cache, mtmMultiplierRulesKey, storedMtmMultiplierRules),
    ...readDescriptions(cache),
    ...steppingLists.flatMap((list) => list.read(cache)),
  ].length;
};

const counts = {
  stopLosses: (cache: QueryClient) => countLevels(cache, 'sl'),
  targets: (cache: QueryClient) => countLevels(cache, 'target'),
  mtmLimits: countMtmLimits,
  atmLimits: (cache: QueryClient) =>
    limitKinds.filter((kind) => isValidValue(readAtmLevel(cache, kind)?.value)).length,
  accountLimits: countAccountLimits,
  rules: countRules,
};

export type ArmedKind = keyof typeof counts;

const names: Record<ArmedKind, [one: string, several: string]> = {
  stopLosses: ['stop loss', 'stop losses'],
  targets: ['target', 'targets'],
  mtmLimits: ['MTM limit', 'MTM limits'],
  atmLimits: ['ATM limit', 'ATM limits'],
  accountLimits: ['limit of a family account', 'limits of family accounts'],
  rules: ['rule', 'rules'],
};

const ALL_ARMED = Object.keys(counts) as ArmedKind[];

/** What is armed of these kinds: "2 stop losses, 1 MTM limit and 3 rules"; empty when nothing is. */
export const nameArmed = (cache: QueryClient, kinds: readonly ArmedKind[] = ALL_ARMED): string => {
  const parts = kinds.flatMap((kind) => {
    const count = counts[kind](cache);
    return count > 0 ? `${count} ${names[kind][count === 1 ? 0 : 1]}` : [];
  });
  return new Intl.ListFormat('en-GB').format(parts);
};

/** Those of the accounts that hold a position. */
export const holdersAmong = (cache: QueryClient, accounts: readonly BrokerAccount[]): BrokerAccount[] =>
  accounts.filter(({ id }) => openRows(cache, id).length > 0);

/** The primary may be the one of paper trading, which no list holds. */
export const tradingAccounts = (cache: QueryClient): BrokerAccount[] => {
  const primary = cache.getQueryData(primaryBrokerKey);
  return [...(cache.getQueryData(brokerAccountsKey)?.data ?? []), ...(primary ? [primary] : [])];
};

/** Whether any account holds a position that would be left to itself. */
export const isAnythingOpen = (cache: QueryClient): boolean =>
  holdersAmong(cache, tradingAccounts(cache)).length > 0;
