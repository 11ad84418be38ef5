import type { QueryClient } from '@tanstack/react-query';
import { useBrokerCredential } from '../../execution/page';
import { indianCurrencyFormatter, setting } from '../../model';
import { getStoredValue, removeLocalStorageData, useInstrumentStoreContext } from '../../model/page';
import { keepStored } from '../../orderupdates/page';
import { useUserSettings } from '../../shell/account/page';
import { mtmMultiplierRulesKey } from '../keys';
import type { MtmMultiplierRule } from '../records';
import { storedMtmMultiplierRules } from '../storedKeys';

/** A typed value as a number; nothing if it is missing, empty or no number. */
export const toOptionalNumber = (value: unknown): number | undefined =>
  value === null || String(value).trim() === '' || Number.isNaN(Number(value)) ? undefined : Number(value);

export const mtmMultiplierRules = (cache: QueryClient): MtmMultiplierRule[] =>
  cache.getQueryData(mtmMultiplierRulesKey) ?? getStoredValue(storedMtmMultiplierRules) ?? [];

/** A rule's id is its place in the list. */
const write = (cache: QueryClient, rules: MtmMultiplierRule[]): void => {
  const numbered = rules.map((rule, place) => ({ ...rule, id: String(place + 1) }));
  cache.setQueryData(mtmMultiplierRulesKey, numbered);
  keepStored(storedMtmMultiplierRules, numbered);
};

export const addMtmMultiplierRule = (cache: QueryClient, rule: MtmMultiplierRule): void =>
  write(cache, [...mtmMultiplierRules(cache), rule]);

const withoutPlace = (rule: MtmMultiplierRule): string => JSON.stringify({ ...rule, id: '' });

/** Finds the rule by its content: its id is a place in the list, which may have changed since the rule was shown. */
export const removeMtmMultiplierRule = (cache: QueryClient, rule: MtmMultiplierRule): void => {
  const rules = mtmMultiplierRules(cache);
  const place = rules.findIndex((listed) => withoutPlace(listed) === withoutPlace(rule));
  if (place >= 0) write(cache, rules.toSpliced(place, 1));
};

/** Answers how many rules there were. */
export const clearMtmMultiplierRules = (cache: QueryClient): number => {
  const { length } = mtmMultiplierRules(cache);
  if (length === 0) return 0;
  cache.setQueryData(mtmMultiplierRulesKey, []);
  removeLocalStorageData(storedMtmMultiplierRules);
  return length;
};

export const useIsTradingOnPaper = (): boolean => {
  const { isPaperTrade, primaryBroker } = useInstrumentStoreContext();
  const { data: settings } = useUserSettings();
  return isPaperTrade || Boolean(primaryBroker.isPaperTrade) || setting(settings, 'isPaperMode');
};

/** Rules for family accounts exist while the user trades live on more than one account. */
export const useAreCopyRulesOffered = (): boolean => {
  const { data: accounts } = useBrokerCredential();
  return !useIsTradingOnPaper() && (accounts?.data.length ?? 0) > 1;
};

export const percentOf = (mtm: number, margin: number): number => (margin > 0 ? (mtm / margin) * 100 : 0);

export const signedRupees = (amount: number): string =>
  `${amount >= 0 ? '+' : ''}${indianCurrencyFormatter(amount)}`;

export const signedPercent = (percent: number): string => `${percent >= 0 ? '+' : ''}${percent.toFixed(2)}%`;

/** How a rule has been reached, in its own unit. */
export interface Reach {
  current: string;
  target: string;
}

const isBeyond = (rule: MtmMultiplierRule, value: number, level: number, initial = 0): boolean =>
  (rule.direction ?? (level > initial ? 'ABOVE' : 'BELOW')) === 'ABOVE' ? value >= level : value <= level;

/** How the primary's MTM has reached the rule's level; nothing while it has not, or if the level cannot be read. */
export const reachOf = (rule: MtmMultiplierRule, mtm: number): Reach | undefined => {
  if (rule.isApplied) return undefined;
  if (rule.reachType === 'MTM') {
    const hasTarget = rule.targetMtm !== '' && rule.targetMtm !== undefined;
    const level = Number(hasTarget ? rule.targetMtm : (rule.reachValue ?? rule.reachPercentage));
    if (!isBeyond(rule, mtm, level, rule.initialMtm)) return undefined;
    return { current: signedRupees(mtm), target: signedRupees(level) };
  }
  const margin = Number(rule.primaryMargin);
  const level = Number(rule.reachPercentage ?? rule.reachValue);
  const percent = percentOf(mtm, margin);
  if (!(margin > 0) || !isBeyond(rule, percent, level, rule.initialMtmPercentage)) return undefined;
  return { current: signedPercent(percent), target: `${level > 0 ? '+' : ''}${level}%` };
};
