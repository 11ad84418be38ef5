import type { QueryClient } from '@tanstack/react-query';
import { accountSlTargetKey } from '../../execution';
import {
  type BrokerAccount,
  brokerAccountsKey,
  type InstrumentId,
  isValidValue,
  type PositionsStoryRow,
  perPage,
  positionsStoryKey,
  primaryBrokerKey,
  setting,
  takesPart,
  userSettingsKey,
} from '../../model';
import { getStoredValue, readList } from '../../model/page';
import { type SpotWiseSlTargetEntry, spotWiseSlTargetKey, storedSpotWiseSlTarget } from '../../orderupdates';
import { readSlTarget } from '../../orderupdates/page';
import { isOfKind, readDescriptions } from '../descriptions';
import { readAtmLevel } from '../engines/atmLimits/atmLevels';
import { autoDeltaRuleKey, mtmMultiplierRulesKey, mtmSlTargetKey, rulesOfKindKey } from '../keys';
import { storedMtmRecord } from '../mtm/mtmRecords';
import {
  type AutoDeltaRule,
  type LimitKind,
  ROLLING_OPTIONS,
  type RollingRule,
  type RuleKind,
} from '../records';
import {
  atmEntryRules,
  calendarRules,
  churningRules,
  multilegRules,
  pairRules,
  ratioRules,
  timeBasedEntryRules,
} from '../ruleLists';
import { storedAutoDeltaRule, storedMtmMultiplierRules } from '../storedKeys';

const limitKinds: readonly LimitKind[] = ['SL', 'Target'];

export const openRows = (cache: QueryClient, accountId: number): PositionsStoryRow[] =>
  (cache.getQueryData(positionsStoryKey(accountId))?.data ?? []).filter(
    ({ netQuantity }) => netQuantity !== 0,
  );

/** How many stop losses or targets one of the primary's options has, on its own price and on that of the underlying. */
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

/** How many limits the family accounts have. The family does not trade on paper, so none counts there. */
const countAccountLimits = (cache: QueryClient): number => {
  if (setting(cache.getQueryData(userSettingsKey), 'isPaperMode')) return 0;
  const family = (cache.getQueryData(brokerAccountsKey)?.data ?? []).filter(
    (account) => takesPart(account) && account.role !== 'primary',
  );
  const limits = family.map(({ id }) => cache.getQueryData(accountSlTargetKey(id)));
  return limits.flatMap((each) => [each?.sl, each?.target]).filter(isValidValue).length;
};

/** The two bands of an "S 1/2" rule are one rule to the trader. */
const rollingRules = (cache: QueryClient) => {
  const lists = cache.getQueriesData<RollingRule[] | null>({ queryKey: rulesOfKindKey('Rolling') });
  const rules = lists
    .flatMap(([, list]) => list ?? [])
    .map((rule) =>
      rule.selectedRollingOption === ROLLING_OPTIONS.HALF_INTERVAL ? rule.instrumentName : rule,
    );
  return [...new Set(rules)];
};

const autoDeltaRules = (cache: QueryClient): AutoDeltaRule[] => {
  const rule = cache.getQueryData(autoDeltaRuleKey) ?? getStoredValue(storedAutoDeltaRule);
  return rule ? [rule] : [];
};

const linesOf = (kind: RuleKind) => (cache: QueryClient) =>
  readDescriptions(cache).filter((line) => isOfKind(line, kind));

/** The rules of each kind that the lists of active rules show. */
const activeRules: Record<RuleKind, (cache: QueryClient) => readonly unknown[]> = {
  ATM: (cache) => atmEntryRules.read(cache).filter(({ atmEntryPrice }) => atmEntryPrice),
  Multileg: (cache) => multilegRules.read(cache).filter(({ atmEntryPrice }) => atmEntryPrice),
  TimeBasedEntry: (cache) => timeBasedEntryRules.read(cache).filter(({ isApplied }) => !isApplied),
  Pair: pairRules.read,
  Churning: churningRules.read,
  Calendar: calendarRules.read,
  Ratio: ratioRules.read,
  AutoDelta: autoDeltaRules,
  MtmMultiplier: (cache) => readList(cache, mtmMultiplierRulesKey, storedMtmMultiplierRules),
  Rolling: rollingRules,
  Straddle: linesOf('Straddle'),
  Strangle: linesOf('Strangle'),
  PriceCheck: linesOf('PriceCheck'),
  PriceAction: linesOf('PriceAction'),
  PriceDiff: linesOf('PriceDiff'),
  RangeCheck: linesOf('RangeCheck'),
};

export const isRuleActive = (cache: QueryClient, kind: RuleKind): boolean =>
  activeRules[kind](cache).length > 0;

const countRules = (cache: QueryClient): number =>
  Object.values(activeRules).flatMap((rulesIn) => rulesIn(cache)).length;

/** How many exits of the dashboard wait for a time of the day. */
export const scheduledExits = perPage(() => ({ count: 0 }));

const counts = {
  stopLosses: (cache: QueryClient) => countLevels(cache, 'sl'),
  targets: (cache: QueryClient) => countLevels(cache, 'target'),
  mtmLimits: countMtmLimits,
  atmLimits: (cache: QueryClient) =>
    limitKinds.filter((kind) => isValidValue(readAtmLevel(cache, kind)?.value)).length,
  accountLimits: countAccountLimits,
  rules: countRules,
  scheduledExits: (cache: QueryClient) => scheduledExits(cache).count,
};

export type ArmedKind = keyof typeof counts;

const names: Record<ArmedKind, [one: string, several: string]> = {
  stopLosses: ['stop loss', 'stop losses'],
  targets: ['target', 'targets'],
  mtmLimits: ['MTM limit', 'MTM limits'],
  atmLimits: ['ATM limit', 'ATM limits'],
  accountLimits: ['limit of a family account', 'limits of family accounts'],
  rules: ['rule', 'rules'],
  scheduledExits: ['scheduled exit', 'scheduled exits'],
};

const ALL_ARMED = Object.keys(counts) as ArmedKind[];

/** What is armed of these kinds, such as "2 stop losses, 1 MTM limit and 3 rules"; empty when nothing is. */
export const nameArmed = (cache: QueryClient, kinds: readonly ArmedKind[] = ALL_ARMED): string => {
  const parts = kinds.flatMap((kind) => {
    const count = counts[kind](cache);
    return count > 0 ? `${count} ${names[kind][count === 1 ? 0 : 1]}` : [];
  });
  return new Intl.ListFormat('en-GB').format(parts);
};

/** The accounts that hold a position. */
export const holdersAmong = (cache: QueryClient, accounts: readonly BrokerAccount[]): BrokerAccount[] =>
  accounts.filter(({ id }) => openRows(cache, id).length > 0);

/** All accounts that may hold positions. The primary may be the account of paper trading, which is in no list. */
export const tradingAccounts = (cache: QueryClient): BrokerAccount[] => {
  const primary = cache.getQueryData(primaryBrokerKey);
  return [...(cache.getQueryData(brokerAccountsKey)?.data ?? []), ...(primary ? [primary] : [])];
};

/** Whether any account holds a position that would be left to itself. */
export const isAnythingOpen = (cache: QueryClient): boolean =>
  holdersAmong(cache, tradingAccounts(cache)).length > 0;
