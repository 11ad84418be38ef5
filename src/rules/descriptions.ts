import type { QueryClient } from '@tanstack/react-query';
import { getStoredValue } from '../model/page';
import { keepStored } from '../orderupdates/page';
import { ruleDescriptionsKey } from './keys';
import type { RuleDescription, RuleKind } from './records';
import { storedRuleDescriptions } from './storedKeys';

export const isOfKind = ({ queryKey }: RuleDescription, ...kinds: RuleKind[]): boolean =>
  kinds.some((kind) => queryKey.includes(kind));

export const isPriceRuleLine = (line: RuleDescription): boolean =>
  isOfKind(line, 'PriceCheck', 'PriceAction', 'PriceDiff', 'RangeCheck');

/** Price rules end with the page, and so do their lines. */
export const storedDescriptions = (): RuleDescription[] => {
  const stored = getStoredValue(storedRuleDescriptions);
  return Array.isArray(stored) ? stored.filter((line) => !isPriceRuleLine(line)) : [];
};

export const readDescriptions = (cache: QueryClient): RuleDescription[] =>
  cache.getQueryData(ruleDescriptionsKey) ?? storedDescriptions();

/** Removes the lines that are meant and appends others, in the cache alone: price rules are not stored. */
export const replaceLines = (
  cache: QueryClient,
  isMeant: (line: RuleDescription) => boolean,
  lines: readonly RuleDescription[] = [],
): void => {
  const others = readDescriptions(cache).filter((line) => !isMeant(line));
  cache.setQueryData(ruleDescriptionsKey, [...others, ...lines]);
};

/** Does the same for rules that outlive the page, and stores the lines. */
export const replaceStoredLines: typeof replaceLines = (cache, isMeant, lines) => {
  replaceLines(cache, isMeant, lines);
  keepStored(storedRuleDescriptions, readDescriptions(cache));
};

/** Replaces the first line that is meant, or appends the new one if there is none; in the cache alone. */
export const putLine = (
  cache: QueryClient,
  isMeant: (line: RuleDescription) => boolean,
  line: RuleDescription,
): void => {
  const lines = readDescriptions(cache);
  const place = lines.findIndex(isMeant);
  cache.setQueryData(ruleDescriptionsKey, place < 0 ? [...lines, line] : lines.with(place, line));
};
