import type { QueryClient } from '@tanstack/react-query';
import { accountSlTargetKey, mtmKey, shiftedSymbol } from '../../execution';
import { isMarketOpen } from '../../marketdata/page';
import { accountLabel, type BrokerAccount, primaryBrokerKey, setting, userSettingsKey } from '../../model';
import { passedOwnLimit } from '../engines/accountLimits';
import { mtmSlTargetKey } from '../keys';
import { reachedLimit } from '../mtm/reachedLimit';
import { primaryLevels, waitingLimits } from '../mtm/waitingLimits';
import { outOfLineWith } from '../reconcile/cachedBooks';
import { familyAccounts, isTradingOnPaper } from '../reconcile/family';
import type { LimitKind } from '../records';
import { openRows } from './countArmed';
import { accountNames, leftOpenText } from './endingTexts';

/** Nobody reads more sentences than these. */
const MOST_SENTENCES = 2;

/** Whether an MTM limit of the primary would act on this account at once. */
const isPastLimit = (cache: QueryClient, account: BrokerAccount): boolean => {
  const waiting = waitingLimits(cache, account, primaryLevels(cache));
  const inForce = (kind: LimitKind) =>
    waiting.includes(kind) ? undefined : cache.getQueryData(mtmSlTargetKey(kind));
  const mtm = cache.getQueryData(mtmKey(account.id))?.data ?? 0;
  return isMarketOpen() && reachedLimit(mtm, inForce('SL'), inForce('Target')) !== undefined;
};

/** What becomes of the other accounts' positions: the automatic reconcile trades them, or no exit reaches them. */
const othersText = (cache: QueryClient, account: BrokerAccount): string => {
  const isAutomatic = setting(cache.getQueryData(userSettingsKey), 'autoReconcile');
  const traded = isAutomatic ? accountNames(outOfLineWith(cache, account)) : '';
  if (traded) return `The automatic reconcile will trade ${traded} to fit the positions of this one.`;
  const own = openRows(cache, account.id);
  const isOutOfReach = (other: BrokerAccount) => {
    const copied = own.map(({ tradingSymbol }) => shiftedSymbol(other, tradingSymbol));
    return openRows(cache, other.id).some(({ tradingSymbol }) => !copied.includes(tradingSymbol));
  };
  return leftOpenText(cache, familyAccounts(cache, account.id).filter(isOutOfReach));
};

/**
 * Warns if the present primary has passed a limit from its time in the family. A primary's own limits do not act, and
 * its menu does not show them, but they act once it is back in the family.
 */
const returnText = (cache: QueryClient): string => {
  const present = cache.getQueryData(primaryBrokerKey);
  const passed = present && isMarketOpen() && passedOwnLimit(cache, present);
  if (!passed) return '';
  const limit = passed === 'SL' ? 'stop loss' : 'target';
  return `${accountLabel(present)} has passed its own MTM ${limit}, which then exits it at once.`;
};

/** What the trader has to know before a family account leads, the worst first; empty if nothing acts otherwise then. */
export const newPrimaryText = (cache: QueryClient, account: BrokerAccount): string => {
  if (isTradingOnPaper(cache)) return '';
  const { sl, target } = cache.getQueryData(accountSlTargetKey(account.id)) ?? {};
  const sentences = [
    isPastLimit(cache, account) &&
      'Its MTM has passed the MTM limit of the primary, which then acts at once.',
    returnText(cache),
    setting(cache.getQueryData(userSettingsKey), 'disable_primary') &&
      '"Disable Primary Broker Order" is on: this account takes no orders any more, and the present primary begins to.',
    othersText(cache, account),
    [sl, target].some(Number) && 'Its own MTM stop loss and target do not act while it is the primary.',
  ];
  return sentences.filter(Boolean).slice(0, MOST_SENTENCES).join(' ');
};
