import type { QueryClient } from '@tanstack/react-query';
import { closeSnackbar, enqueueSnackbar, type SnackbarKey } from 'notistack';
import { perPage, utcDay } from '../../model';
import { hasDayBegun } from '../mtm/profitLocks';
import { changeMtmMultiplierRules, mtmMultiplierRules, reachOf } from '../reconcile/mtmMultiplierRules';
import type { MtmMultiplierRule } from '../records';

/**
 * The MTM begins anew every day. A level on the way back from a profit or a loss is passed by then: the rule of an earlier
 * day would act with the first trade. It acts once the MTM has stood on the side from which the level was to be reached.
 */
export const waitsForItsSide = (rule: MtmMultiplierRule): boolean =>
  rule.armedOn !== undefined && rule.armedOn !== utcDay() && reachOf(rule, 0) !== undefined;

/** The notices of those that wait, by their words. */
const toldOn = perPage(() => new Map<string, SnackbarKey>());

const noticeOf = (rule: MtmMultiplierRule): string => {
  const side = rule.direction === 'ABOVE' ? 'below' : 'above';
  const level = `the level ${reachOf(rule, 0)?.target} of the MTM rule for ${rule.secondaryBrokerName}`;
  return `Today's MTM has not been ${side} ${level}. The rule acts once it has.`;
};

/** Names them for as long as they wait. */
const tellOf = (cache: QueryClient, waiting: readonly MtmMultiplierRule[]): void => {
  const told = toldOn(cache);
  const notices = waiting.map(noticeOf);
  for (const [notice, shown] of told) {
    if (notices.includes(notice)) continue;
    closeSnackbar(shown);
    told.delete(notice);
  }
  for (const notice of notices)
    if (!told.has(notice)) told.set(notice, enqueueSnackbar(notice, { variant: 'warning', persist: true }));
};

/** Notes which rules the MTM can reach today, and names those that wait. */
export const followSides = (cache: QueryClient, mtm: number): void => {
  // The MTM of the early morning is that of the day before.
  const today = hasDayBegun() ? utcDay() : '';
  const isArmedNow = (rule: MtmMultiplierRule) =>
    rule.armedOn !== today && reachOf(rule, 0) !== undefined && !reachOf(rule, mtm);
  if (mtmMultiplierRules(cache).some(isArmedNow))
    changeMtmMultiplierRules(cache, (rule) => (isArmedNow(rule) ? { ...rule, armedOn: today } : rule));
  tellOf(cache, today ? mtmMultiplierRules(cache).filter(waitsForItsSide) : []);
};
