import type { QueryClient } from '@tanstack/react-query';
import { appendListEntry, changeListEntry, readList } from '../model/page';
import {
  atmEntryRulesKey,
  calendarRulesKey,
  churningRulesKey,
  multilegRulesKey,
  pairRulesKey,
  ratioRulesKey,
  timeBasedEntryRulesKey,
} from './keys';
import type { AtmEntryRule, MultilegRule, PairRule, PremiumRule, TimeBasedEntryRule } from './records';
import {
  storedAtmEntryRules,
  storedCalendarRules,
  storedChurningRules,
  storedMultilegRules,
  storedPairRules,
  storedRatioRules,
  storedTimeBasedEntryRules,
} from './storedKeys';

/** `change` gives the new rule, or null to remove it. */
type Change<Rule> = (
  cache: QueryClient,
  isMeant: (rule: Rule) => boolean,
  change: (rule: Rule) => Rule | null,
) => void;

/** The rules of one kind, which their screen and their engine both write. */
export interface RuleList<Rule> {
  read: (cache: QueryClient) => readonly Rule[];
  add: (cache: QueryClient, rule: Rule) => void;
  change: Change<Rule>;
  /** Changes the cache alone, not storage. */
  changeInCache: Change<Rule>;
}

type Place<Rule> = Parameters<typeof readList<Rule>>;

const ruleList = <Rule>(
  key: Place<Rule>[1],
  stored: Place<Rule>[2],
  form?: { isWrapped: true },
): RuleList<Rule> => ({
  read: (cache) => readList(cache, key, stored),
  add: (cache, rule) => appendListEntry(cache, key, stored, rule, form),
  change: (cache, isMeant, change) => changeListEntry(cache, key, stored, isMeant, change),
  changeInCache: (cache, isMeant, change) =>
    changeListEntry(cache, key, stored, isMeant, change, { cacheOnly: true }),
});

export const atmEntryRules = ruleList<AtmEntryRule>(atmEntryRulesKey, storedAtmEntryRules, {
  isWrapped: true,
});
export const multilegRules = ruleList<MultilegRule>(multilegRulesKey, storedMultilegRules, {
  isWrapped: true,
});
export const pairRules = ruleList<PairRule>(pairRulesKey, storedPairRules, { isWrapped: true });
export const timeBasedEntryRules = ruleList<TimeBasedEntryRule>(
  timeBasedEntryRulesKey,
  storedTimeBasedEntryRules,
);
export const churningRules = ruleList<PremiumRule>(churningRulesKey, storedChurningRules);
export const calendarRules = ruleList<PremiumRule>(calendarRulesKey, storedCalendarRules);
export const ratioRules = ruleList<PremiumRule>(ratioRulesKey, storedRatioRules);
